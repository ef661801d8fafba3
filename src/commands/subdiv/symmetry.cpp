#include "commands/subdiv/symmetry.h"

#include <algorithm>

#include "application/undo.h"
#include "bodies/subdiv_edits.h"
#include "commands/commands.h"
#include "commands/registry.h"
#include "scene/flags.h"
#include "scene/node.h"
#include "system/user_messages.h"

using qxDMD::Subdiv;

namespace {

const CommandRow mirrorRow(MirrorCage::kNumber, kPlainCommand, makeCommand<MirrorCage>);
const CommandRow turnRow(TurnCage::kNumber, kPlainCommand, makeCommand<TurnCage>);

/// The same vertices, edges and faces, wherever they lie.
bool isBuiltLike(const Subdiv::Cage& cage, const Subdiv::Cage& other) {
    bool isSame = true;
    cage.eachDifference(
        other, [&](int32_t v) { isSame = isSame && cage.hasVertex(v) && other.hasVertex(v); },
        [&](int32_t e) {
            isSame = isSame && cage.hasEdge(e) && other.hasEdge(e) && cage.from(e) == other.from(e) &&
                     cage.next(e) == other.next(e) && cage.twin(e) == other.twin(e) &&
                     cage.faceOf(e) == other.faceOf(e);
        },
        [&](int32_t f) { isSame = isSame && cage.hasFace(f) && other.hasFace(f); });
    return isSame;
}

double sizeOf(const Subdiv::Cage& cage) {
    qxLinear::Point low(1e300, 1e300, 1e300), high(-1e300, -1e300, -1e300);
    cage.eachVertex([&](int32_t v) {
        for (int i = 0; i < 3; ++i) {
            low[i] = std::min(low[i], cage.vertex(v)[i]);
            high[i] = std::max(high[i], cage.vertex(v)[i]);
        }
    });
    return (high - low).length();
}

/// Others that change the cage come first, whenever they were made.
void comeLast(MO_Command& command, const Subdiv& body) {
    const auto isYounger = [&](const Dependent* dependent) {
        const auto* other = dynamic_cast<const MO_Command*>(dependent);
        const auto* user = other ? dynamic_cast<const CageUser*>(other->object.get()) : nullptr;
        return user && !user->comesLast() && other->age() > command.age();
    };
    if (std::ranges::any_of(command.graph().linkedWith(&body, DependenceLink::Reads), isYounger))
        command.becomeYoungest();
}

}  // namespace

template <int Number>
int KeepSymmetry<Number>::validate() const {
    const auto isOfKind = [](const qxDGA::SymmetryLayer& layer) {
        return Number == MirrorCage::kNumber || layer.turns > 1;
    };
    return layers.empty() || !std::ranges::all_of(layers, isOfKind) ? -1
                                                                    : CommandOf<KeepSymmetry>::validate();
}

template <int Number>
bool KeepSymmetry<Number>::learn(Subdiv::Cage cage) {
    m_seen = std::move(cage);
    auto found = qxDGA::CageSymmetry::find(m_seen, layers, sizeOf(m_seen) * 1e-5);
    m_symmetry = found ? std::make_shared<qxDGA::CageSymmetry>(std::move(*found)) : nullptr;
    return found.has_value();
}

/// Its next run may be for an edit of one side.
template <int Number>
void KeepSymmetry<Number>::read(ioReadContext& io) {
    CommandOf<KeepSymmetry>::read(io);
    if (const Subdiv* body = Subdiv::get(parts->body)) learn(body->getControlCage());
}

template <int Number>
void KeepSymmetry<Number>::onCageMoved(const Dag_node* body, const qxLinear::AffineMatrix& matrix) {
    for (qxDGA::SymmetryLayer& layer : layers) {
        layer.origin = layer.origin * matrix;
        layer.axis = layer.turns == 0 ? layer.axis * matrix.normalMatrix() : layer.axis * matrix;
    }
    learn(MO_moved_with_cage(m_seen, matrix, *Subdiv::get(body)));
}

template <int Number>
bool KeepSymmetry<Number>::follow(const qxDMD::SubdivRemapping& remapping) {
    if (remapping.body == parts->body && !VO_undo_is_active())
        for (const auto& [face, to] : remapping.faces)
            if (to.body != parts->body && !std::ranges::count(m_splitOff, to.body))
                m_splitOff.push_back(to.body);
    if (!m_splitOff.empty()) this->command()->touch();
    return CagePartsUser::follow(remapping);
}

/// Each new body that is symmetric gets a command of its own.
template <int Number>
void KeepSymmetry<Number>::passOn() {
    for (Dag_node* node : std::exchange(m_splitOff, {})) {
        const Subdiv* body = Subdiv::get(node);
        if (!body || DAG_is_deleted(node)) continue;
        const Subdiv::Cage& cage = body->getControlCage();
        if (!qxDGA::CageSymmetry::find(cage, layers, sizeOf(cage) * 1e-5)) continue;
        auto made = std::make_unique<KeepSymmetry>();
        made->parts = qxDMD::CageParts{node, {}, {}, {}};
        made->layers = layers;
        MO_Command* const command = MO_cmd_add(Number, std::move(made));
        if (MO_cmd_install(command)) MO_cmd_execute(command);
    }
}

template <int Number>
int KeepSymmetry<Number>::run() {
    passOn();
    Subdiv* body = Subdiv::get(parts->body);
    if (!body) return 1;
    comeLast(*this->command(), *body);
    if (!m_symmetry || !isBuiltLike(body->getControlCage(), m_seen)) {
        if (learn(body->getControlCage())) return 0;
        api_prompt_printf("%s isn't symmetric, and isn't kept so.", parts->body->name.c_str());
        MO_cmd_delete(this->command());
        return 1;
    }
    Subdiv::Cage cage = body->getControlCage();
    m_symmetry->apply(cage, m_seen);
    m_seen = cage;
    if (!(cage == body->getControlCage())) body->setControlCage(std::move(cage));
    return 0;
}

template struct KeepSymmetry<86>;
template struct KeepSymmetry<103>;
