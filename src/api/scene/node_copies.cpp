// Copies of nodes, and how they are made.
#include <algorithm>
#include <cmath>
#include <span>
#include <vector>

#include "api/core/guards.h"
#include "api/core/messages/updates.h"
#include "scene/copies/duplicate.h"
#include "scene/hanging/program_data.h"
#include "scene/node.h"
#include "system/nesting.h"
#include "vorel/VoDagNode.h"

using Options = VoDagNode::VoCopyOptions;

Options::VoCopyOptions() : m_options(std::make_unique<MO_DupOptions>()) {}
Options::VoCopyOptions(const VoCopyOptions& other)
    : m_options(std::make_unique<MO_DupOptions>(*other.m_options)) {}
Options& Options::operator=(const VoCopyOptions& other) {
    *m_options = *other.m_options;
    return *this;
}
Options::~VoCopyOptions() = default;

namespace {

template <class Field, class Value>
VoStatusCode store(Field& field, Value value) {
    field = static_cast<Field>(value);
    return kSuccess;
}
VoStatusCode store(float (&triple)[3], double x, double y, double z) {
    const float values[3] = {static_cast<float>(x), static_cast<float>(y), static_cast<float>(z)};
    if (!std::isfinite(values[0] + values[1] + values[2])) return kInvalidArgument;
    std::ranges::copy(values, triple);
    return kSuccess;
}
VoStatusCode read(const float (&triple)[3], double& x, double& y, double& z) {
    x = triple[0];
    y = triple[1];
    z = triple[2];
    return kSuccess;
}

}  // namespace

bool Options::instanceCopy() const {
    return m_options->instanceCopy;
}
VoStatusCode Options::setInstanceCopy(bool on) {
    return store(m_options->instanceCopy, on);
}
int Options::numCopies() const {
    return m_options->numCopies;
}
VoStatusCode Options::setNumCopies(int count) {
    return store(m_options->numCopies, count);
}
VoStatusCode Options::translation(double& x, double& y, double& z) const {
    return read(m_options->translation, x, y, z);
}
VoStatusCode Options::setTranslation(double x, double y, double z) {
    return store(m_options->translation, x, y, z);
}
VoStatusCode Options::rotation(double& x, double& y, double& z) const {
    return read(m_options->rotation, x, y, z);
}
VoStatusCode Options::setRotation(double x, double y, double z) {
    return store(m_options->rotation, x, y, z);
}
VoStatusCode Options::scale(double& x, double& y, double& z) const {
    return read(m_options->scale, x, y, z);
}
VoStatusCode Options::setScale(double x, double y, double z) {
    return store(m_options->scale, x, y, z);
}
bool Options::copyAnimation() const {
    return m_options->copyAnimation;
}
VoStatusCode Options::setCopyAnimation(bool on) {
    return store(m_options->copyAnimation, on);
}
double Options::timeOffset() const {
    return m_options->timeOffset;
}
VoStatusCode Options::setTimeOffset(double frames) {
    if (!std::isfinite(frames)) return kInvalidArgument;
    return store(m_options->timeOffset, frames);
}
VoParamControlType Options::parameterControl() const {
    return static_cast<VoParamControlType>(m_options->parameterControl);
}
VoStatusCode Options::setParameterControl(VoParamControlType control) {
    if (control < kAllParameters || control > kLocalParameters) return kInvalidArgument;
    return store(m_options->parameterControl, control);
}
VoHierarchyType Options::hierarchy() const {
    return static_cast<VoHierarchyType>(m_options->hierarchy);
}
VoStatusCode Options::setHierarchy(VoHierarchyType hierarchy) {
    if (hierarchy < kHierarchyNone || hierarchy > kHierarchyBoth) return kInvalidArgument;
    return store(m_options->hierarchy, hierarchy);
}
bool Options::copyClusters() const {
    return m_options->copyClusters;
}
VoStatusCode Options::setCopyClusters(bool on) {
    return store(m_options->copyClusters, on);
}

// ---- Copying

VoDagNode* VoDagNode::copyObject(const VoCopyOptions* options) {
    Dag_node* node = dagNode();
    if (!node || DAG_type_is_single(DAG_get_type(node))) return nullptr;
    MO_DupOptions own = options ? *options->m_options : MO_DupOptions();
    std::unique_ptr<VoDagNode> last;
    {
        const nesting::Postponed messages;
        const std::vector<Dag_node*> copies = MO_duplicate_nodes({&node, 1}, own.instanceCopy, &own);
        if (!copies.empty()) last.reset(VoFriend::constructDagNode(copies.back()));
    }
    if (last) performUpdate();
    return VoIsValid(last.get()) ? last.release() : nullptr;  // a message handler may have deleted it
}

namespace {

/// The blind data that copies take along while this lives.
class CopiedBlindData {
 public:
    explicit CopiedBlindData(std::span<const int> userTypes) {
        copied = userTypes;
        MO_blind_data_filter = [](int32_t index) { return std::ranges::count(copied, index) != 0; };
    }
    ~CopiedBlindData() { MO_blind_data_filter = nullptr; }
    CopiedBlindData(const CopiedBlindData&) = delete;
    CopiedBlindData& operator=(const CopiedBlindData&) = delete;

 private:
    static inline std::span<const int> copied;
};

}  // namespace

VoDagNode* VoDagNode::copyObject(const VoCopyOptions* options, int count, const int* userTypes) {
    if (count < 1 || !userTypes) return nullptr;
    VoCopyOptions withData = options ? *options : VoCopyOptions();
    withData.m_options->copyBlindData = true;
    const CopiedBlindData filter({userTypes, static_cast<size_t>(count)});
    return copyObject(&withData);
}
