// Bodies of single faces, as people draw them, and rounds of their edges.
#pragma once
#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

#include "commands/fillets/round.h"
#include "geometry/trims/stages.h"
#include "geometry/world_copies.h"
#include "nurbs/closest/closest.h"
#include "nurbs/faces/stitch.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/triangles/tessellate.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/regions/planar_face.h"
#include "with_commands.h"

namespace scene_test {

using Place = std::array<double, 3>;
using Outline = std::vector<Place>;

inline Outline rectangle(double x0, double y0, double x1, double y1, double z) {
    return {{x0, y0, z}, {x1, y0, z}, {x1, y1, z}, {x0, y1, z}};
}
inline Outline lifted(Outline outline, double height) {
    for (Place& place : outline) place[2] += height;
    return outline;
}

class WithBodies : public WithCommands {
 protected:
    void face(const std::vector<Outline>& outlines, std::vector<zq_spline*> others = {}) {
        std::vector<ZqOwned<zq_spline>> owned(others.begin(), others.end());
        for (const Outline& outline : outlines)
            for (size_t i = 0; i < outline.size(); ++i)
                owned.emplace_back(lineBetween(outline[i], outline[(i + 1) % outline.size()]));
        std::vector<const zq_spline*> curves;
        for (const auto& curve : owned) curves.push_back(curve.get());
        ZqOwnedFaces made = MO_new_planar_faces(curves);
        ASSERT_TRUE(made);
        Dag_node* node = show(zq_copy(made->surface));
        zq_for_ring(made.get(), [=](const zq_face* each) { DAG_add_zq_face(node, zq_copy(each)); });
    }
    void walls(const Outline& foot, double height) {
        for (size_t i = 0; i < foot.size(); ++i) {
            const Place &a = foot[i], &b = foot[(i + 1) % foot.size()], up{a[0], a[1], a[2] + height};
            show(zq_srf_pln(a.data(), b.data(), up.data()));
        }
    }
    void prism(const Outline& foot, double height) {
        face({foot}), face({lifted(foot, height)});
        walls(foot, height);
    }
    Dag_node* show(zq_surface* surface) {
        Dag_node* node = DAG_new_surface_node(surface, "face");
        DAG_insert_below(VO_getWorld(), node);
        return faces.emplace_back(node);
    }
    static zq_spline* lineBetween(const Place& a, const Place& b) {
        zq_spline* spline = zq_bld_bs_kn(3, nullptr, nullptr, 0, 1, 1, 0, ZQ_FORM_OPEN, 1);
        std::ranges::copy(a, spline->cv(0)), std::ranges::copy(b, spline->cv(1));
        return spline;
    }

    void edge(zq_spline* curve, double radius) { edges.emplace_back(on(add(curve)), radius); }
    void edge(const Place& a, const Place& b, double radius) { edge(lineBetween(a, b), radius); }
    void rim(const Outline& outline, double radius) {
        for (size_t i = 0; i < outline.size(); ++i)
            edge(outline[i], outline[(i + 1) % outline.size()], radius);
    }
    void uprights(const Outline& foot, double height, double radius) {
        for (const Place& place : foot) edge(place, {place[0], place[1], place[2] + height}, radius);
    }

    /// The volume inside; 0 where there is a gap.
    double run(int status = 0) {
        auto made = std::make_unique<Round>();
        for (Dag_node* face : faces) made->surfaces.push_back(face);
        for (const auto& [edge, radius] : edges) made->addEdge(edge, radius);
        made->trim = EndTrim::Surfaces;
        round = made.get();
        MO_Command* command = MO_cmd_add(Round::kNumber, std::move(made));
        EXPECT_TRUE(MO_cmd_install(command));
        EXPECT_EQ(MO_cmd_execute(command), status);
        return volume();
    }
    void setRadius(double radius) { setRadii({{radius, radius}}); }
    /// Along the first edge
    void setLaw(const std::vector<MO_ValueLaw::Sample>& samples) {
        MO_cmd_edit(round->command(), [&](BaseCommand& command) {
            static_cast<Round&>(command).edges[0].radius.samples = samples;
            return true;
        });
        MSG_send_update();
    }
    double awayFromFillet(const Place& place) const {
        const zq_surface* fillet = DAG_get_zq_surface(round->fillets.at(0));
        double uv[2], P[3];
        if (zq_cls_pt_srf(fillet, place.data(), uv) != 1 || zq_eval2_0(uv[0], uv[1], fillet, P) != 0)
            return HUGE_VAL;
        return std::hypot(P[0] - place[0], P[1] - place[1], P[2] - place[2]);
    }
    /// At the start and at the end of each edge, in turns
    void setRadii(const std::vector<std::pair<double, double>>& values) {
        MO_cmd_edit(round->command(), [&](BaseCommand& command) {
            for (size_t i = 0; RoundedEdge & edge : static_cast<Round&>(command).edges) {
                const auto& [start, end] = values[i++ % values.size()];
                edge.radius.clear(), edge.radius.add(0, start), edge.radius.add(1, end);
            }
            return true;
        });
        MSG_send_update();
    }
    static std::vector<ZqOwned<zq_shell>> shellsOf(const std::vector<Dag_node*>& nodes) {
        std::vector<zq_face*> all;
        for (Dag_node* node : nodes) MO_copy_world_faces(DagNodeInstance(node), all);
        return nurbs::stitched(all, 0.01);
    }
    /// What is left of the faces, the fillets and the corners, as far as they hang together.
    std::vector<ZqOwned<zq_shell>> shells() const {
        std::vector<Dag_node*> nodes = faces;
        nodes.insert(nodes.end(), round->fillets.begin(), round->fillets.end());
        nodes.insert(nodes.end(), round->corners.begin(), round->corners.end());
        return shellsOf(nodes);
    }
    double volume() const { return volumeOf(shells()); }
    static double volumeOf(const std::vector<ZqOwned<zq_shell>>& shells) {
        if (shells.size() != 1 || zq_n_sh_null_twin(shells[0].get(), 1) != 0) return 0;
        nurbs::MeshLimits limits;
        limits.chord = 0.001;
        double sum = 0;
        for (const nurbs::FaceMesh& mesh : nurbs::tessellate(shells[0].get(), limits).faces)
            for (const auto& corners : mesh.triangles) {
                const double *a = mesh.vertices[corners[0]].point, *b = mesh.vertices[corners[1]].point,
                             *c = mesh.vertices[corners[2]].point;
                sum += a[0] * (b[1] * c[2] - b[2] * c[1]) + a[1] * (b[2] * c[0] - b[0] * c[2]) +
                       a[2] * (b[0] * c[1] - b[1] * c[0]);
            }
        return std::abs(sum) / 6;
    }

    std::vector<Dag_node*> faces;
    std::vector<std::pair<MoContact, double>> edges;
    Round* round = nullptr;
};

}  // namespace scene_test
