/*
 * Carries out a model check from start to finish and keeps the latest one for programs. The
 * constructor collects the shapes, asks the wanted questions, first of single shapes, then of
 * pairs, then of joints, and gathers the answers by kind. Only at the end are they turned into
 * rows, at most one for a shape, from which faults are read. This rests on shapes keeping their
 * indices throughout. Counts are taken before a lack of shapes or columns can end the run early.
 */
#include "checks/run.h"

#include <algorithm>
#include <cstdio>
#include <utility>

#include "application/redraw.h"
#include "application/undo.h"
#include "base/os/system.h"
#include "base/os/tasks.h"
#include "checks/joints.h"
#include "checks/pairs.h"
#include "nurbs/rings.h"
#include "picking/pick_flags.h"
#include "scene/edits.h"
#include "scene/shapes/geometry.h"
#include "system/user_messages.h"
#include "universe/universe.h"

bool McheckRun::Row::hasFault() const {
    return std::ranges::any_of(answers, [](const McheckAnswer& answer) { return answer && answer->isFault; });
}
bool McheckRun::hasFaults() const {
    return std::ranges::any_of(m_rows, &Row::hasFault);
}

namespace {

/// Each shape alone, on all cores.
McheckColumn ask(McheckKind kind, const std::vector<McheckShape>& shapes, const McheckSettings& settings) {
    McheckColumn column(shapes.size());
    const McheckQuestion question = mcheckQuestion(kind);
    const bool hasFirstSpeakForSurface = kind != McheckKind::ShortEdges;
    if (question)
        qxUtil::parallelFor(shapes.size(), 1, [&](size_t i) {
            // With region numbers 0, 1, 2, 0 in a row, the first shape is asked with a span of
            // three and the next two are skipped, so regions of one surface must lie next to each
            // other. Short edges are asked of each region.
            if (shapes[i].region > 0 && hasFirstSpeakForSurface) return;
            size_t end = i + 1;
            while (end < shapes.size() && shapes[end].region > 0) ++end;
            column[i] = question(shapes[i], std::span(shapes).subspan(i, end - i), settings);
        });
    return column;
}

/// Those of curves have no shell.
void showTopologies(const std::vector<McheckShape>& shapes, int count) {
    // One ring of copied faces for each topology; it stays null where only curves hang together.
    std::vector<zq_face*> rings(count);
    for (const McheckShape& shape : shapes)
        if (!shape.isCurve()) zq_join_ring(rings[shape.topology], zq_face_copy(shape.face.get()));
    for (zq_face* ring : rings)
        if (ring) DAG_insert_beside(VO_getWorld(), DAG_new_shell_node(zq_sh_face(ring), "mocheck_shell"));
}

}  // namespace

McheckRun::McheckRun(McheckSettings settings) : m_settings(std::move(settings)) {
    const qxHearthBase::RecordsStay stay;  // programs hear of each locator, and may edit
    const std::string& preset = m_settings.runsAs;
    const std::string means = preset.empty() ? "Current Tolerances" : "'" + preset + "' construction preset";
    api_prompt_printf("Check Model: using %s\n", means.c_str());
    api_status_printf("Check Model: checking using %s... press ESC to abort.\n", means.c_str());
    std::vector<McheckShape> shapes = mcheckCollect(m_settings);
    count(shapes);

    const auto wants = [this](auto... kinds) { return (m_settings.wants(kinds) || ...); };
    for (size_t i = 0; i < kMcheckKinds; ++i)
        if (const auto kind = static_cast<McheckKind>(i); wants(kind)) m_columns.push_back(kind);
    if (shapes.empty() || m_columns.empty()) return;

    std::array<McheckColumn, kMcheckKinds> answers;
    const auto at = [&](McheckKind kind) -> McheckColumn& { return answers[static_cast<size_t>(kind)]; };
    // Kinds without a question for single shapes still get a column of full length here, which the
    // rows need; the steps below replace it.
    for (const McheckKind kind : m_columns) at(kind) = ask(kind, shapes, m_settings);
    if (wants(McheckKind::Copies)) at(McheckKind::Copies) = mcheckCopies(shapes);
    if (wants(McheckKind::Duplicates, McheckKind::Embedded)) {
        // One calculation serves both kinds; if only one is wanted, the other is filled but never
        // reaches the rows.
        McheckOverlaps overlaps = mcheckOverlaps(shapes, m_settings.duplicate);
        at(McheckKind::Duplicates) = std::move(overlaps.duplicates);
        at(McheckKind::Embedded) = std::move(overlaps.embedded);
    }
    const bool wantsContinuity = wants(McheckKind::G0, McheckKind::G1, McheckKind::G2);
    // Short edges have their column from ask already, but bring on the joints and with them the
    // topology count.
    if (wantsContinuity ||
        wants(McheckKind::VisualNormals, McheckKind::GeometricNormals, McheckKind::ShortEdges)) {
        const bool showsAll = qxOS::GetEnv("VOREL_DEBUG_TOPOLOGY");
        if (showsAll) std::puts("model_check... Starting topology calculation...");
        const McheckJoints joints(shapes, m_settings);
        m_topologies = joints.topologies();
        if (showsAll) showTopologies(shapes, m_topologies);
        api_prompt_printf("%d topologies found\n", m_topologies);
        if (wants(McheckKind::VisualNormals)) at(McheckKind::VisualNormals) = joints.turned(true);
        if (wants(McheckKind::GeometricNormals)) at(McheckKind::GeometricNormals) = joints.turned(false);
        if (wantsContinuity) {
            auto levels = joints.discontinuities();
            at(McheckKind::G0) = std::move(levels[0]);
            at(McheckKind::G1) = std::move(levels[1]);
            at(McheckKind::G2) = std::move(levels[2]);
        }
        dag_send_pick_flags_modified();  // locators are left picked
        DAG_flush_pick_list_modified();
    }

    for (size_t i = 0; i < shapes.size(); ++i) {
        Row row{shapes[i].title(), {}};
        // The answers are moved out of their columns, so nothing may read those afterwards.
        for (const McheckKind kind : m_columns) row.answers.push_back(std::move(at(kind)[i]));
        if (!m_settings.errorsOnly || row.hasFault()) m_rows.push_back(std::move(row));
    }
    // Stable, so shapes of one name stay in the order they were collected.
    std::ranges::stable_sort(m_rows, {}, &Row::name);
}

void McheckRun::count(const std::vector<McheckShape>& shapes) {
    // Only region 0 counts, so a surface with several regions is counted once.
    for (const McheckShape& shape : shapes)
        if (shape.region == 0)
            ++(shape.type == DAG_CURVE ? m_curves : shape.type == DAG_SURFACE ? m_surfaces : m_trimmed);
}

static std::unique_ptr<const McheckRun> current;

const McheckRun* mcheckCurrentRun() {
    return current.get();
}
void mcheckStartRun(const McheckSettings& settings) {
    // The old run goes before the new one begins, so the settings mustn't be a reference into it,
    // and mcheckCurrentRun gives null meanwhile. Pointers handed out earlier end here.
    current.reset();
    current = std::make_unique<McheckRun>(settings);
    redraw_any_pending();
}
