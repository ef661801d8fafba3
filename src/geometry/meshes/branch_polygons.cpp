/*
 * Walks a branch once into a tree of parts and a flat list of leaves, meshes the leaves, then
 * builds new nodes from the tree and the meshes. A part refers to its mesh by an index into the
 * list, so a node that is reached by several ways can share one mesh. The list has to be complete
 * before shapes and reliefs are made for it, and meshes exist only after tessellate(); Branch
 * reads both afterwards. The renderer's entry point skips the tree: it lists one leaf for each
 * appearance and hands out the meshes in that order.
 */
#include "geometry/meshes/branch_polygons.h"

#include <algorithm>
#include <bit>
#include <cfloat>
#include <cmath>
#include <functional>
#include <memory>
#include <optional>
#include <unordered_map>
#include <utility>
#include <vector>

#include "application/tolerances.h"
#include "base/linear/matrix.h"
#include "base/os/system.h"
#include "base/os/tasks.h"
#include "base/progress.h"
#include "geometry/meshes/mesh_nodes.h"
#include "geometry/meshes/meshes.h"
#include "geometry/meshes/tessellation.h"
#include "meshes/polyset.h"
#include "nurbs/boxes.h"
#include "nurbs/build.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/rings.h"
#include "nurbs/triangles/tessellate.h"
#include "render/meshes/relief.h"
#include "scene/copies/copies.h"
#include "scene/edits.h"
#include "scene/look/render_info.h"
#include "scene/places/instance.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/polysets.h"
#include "shading/render_info.h"
#include "shading/render_options.h"
#include "shapes/regions/planar_face.h"
#include "system/user_messages.h"
#include "tessellation/tessellation.h"
#include "universe/universe.h"

namespace {

using qxGeom::CompactMesh;

// ---- Meshes for all surfaces of a branch

/// What of a node a renderer fills. The curves of a face node bound a plane, which is made for it.
class RenderedShape {
 public:
    // Geometry that the node shows by itself is used directly, and m_plane stays empty. Otherwise
    // the outlines of all faces of the node go together into one call, and m_plane keeps the
    // result alive.
    explicit RenderedShape(const Dag_node* node) : m_shown(MO_shown_geometry(node)) {
        if (m_shown) return;
        std::vector<const zq_spline*> outlines;
        for (const Spline_surface* face = DAG_get_spline_surface(node); face; face = face->next)
            if (const zq_spline* outline = DAG_ss_get_zq_spline(face)) outlines.push_back(outline);
        m_plane = MO_new_shown_faces(outlines, get_max_continuity_gap());
        m_shown = m_plane.get();
    }
    /// Null where the curves bound no plane.
    const zq_ob* get() const { return m_shown; }

 private:
    // Points to the node's geometry or to what m_plane holds, so both members have to move
    // together.
    const zq_ob* m_shown;
    ZqOwnedFaces m_plane;
};

// Decides where partOf() stops: a node that is filled becomes a leaf and its children aren't
// visited. A face node is therefore a leaf for Steps, but for Tolerance it is walked like a group.
bool isFilled(const Dag_node* node, PolygonTask::By by) {
    // Tolerances are for surfaces alone: planes have no other way to be divided.
    return MO_shown_geometry(node) || (by != PolygonTask::By::Tolerance && DAG_get_type(node) == DAG_FACE &&
                                       DAG_get_spline_surface(node));
}

/// A node that has surfaces, or something with one below it.
struct Part {
    // No index can reach this value, so it marks parts without a mesh of their own.
    static constexpr size_t kGroup = SIZE_MAX;

    Dag_node* node;
    bool isShared = false;  ///< it shows what the part before it does
    size_t leaf = kGroup;   ///< its place among the leaves
    std::vector<Part> parts = {};
};

// The vectors of nodes, matrices, shapes, reliefs and meshes all go by the same index, the leaf's
// place. Task and progress are held by reference and must outlive the object.
class Leaves {
 public:
    // The initializer of m_top already runs partOf(), which fills the node and matrix lists.
    // prepare() has to wait for that, since it makes one shape for each node in the list.
    Leaves(Dag_node* top, const PolygonTask& task, qxUtil::Progress& progress)
        : m_task(task), m_progress(progress), m_top(partOf(top, top, MO_true_global_affine(top, true))) {
        prepare();
    }
    /// Each appearance for itself.
    Leaves(std::span<const DagNodeInstance> all, const PolygonTask& task, qxUtil::Progress& progress)
        : m_task(task), m_progress(progress) {
        // No tree is built here and nothing is shared: mesh i belongs to appearance i, even if a
        // node appears twice.
        for (const DagNodeInstance& each : all) {
            m_nodes.push_back(each.node());
            m_toWorld.push_back(each.worldMatrix());
        }
        // Each appearance stands at one place, so its own matrix is also the one that tolerances
        // go by.
        m_widest = m_toWorld;
        prepare();
    }

    /// False where all of them fail, or there is none, and after a stop by the user.
    bool tessellate() {
        if (m_nodes.empty()) return false;
        switch (m_task.by) {
            case PolygonTask::By::Tolerance:
                return tessellateWithin();
            case PolygonTask::By::Steps:
                return tessellate([&](size_t i) { return steps(i, m_task.alongU, m_task.alongV); });
            case PolygonTask::By::Flatness:
                return tessellate([&](size_t i) {
                    return flatness(i, m_task.leastSteps, m_task.mostSteps, m_task.threshold);
                });
            case PolygonTask::By::Renderer:
            case PolygonTask::By::RendererTolerance:
                return tessellate([&](size_t i) { return asRendered(i); });
            case PolygonTask::By::Count:
                return tessellateByCount();
        }
        return false;
    }

    /// Those that there are no triangles of, unless the user stopped it.
    std::vector<const Dag_node*> failed() const {
        // After a stop, a missing mesh may only mean that its turn never came, so nothing is
        // reported. A node that is a leaf at several places is listed once for each that failed.
        std::vector<const Dag_node*> failed;
        for (size_t i = 0; i < m_meshes.size() && !m_progress.cancelled(); ++i)
            if (!m_meshes[i]) failed.push_back(m_nodes[i]);
        return failed;
    }
    /// Null for those that failed.
    std::vector<std::unique_ptr<CompactMesh>> takeAll() { return std::move(m_meshes); }
    const Part& top() const { return m_top; }
    bool isMoved(const Part& part) const { return part.leaf != Part::kGroup && m_reliefs[part.leaf]; }
    /// Null for groups.
    const CompactMesh* meshOf(const Part& part) const {
        return part.leaf == Part::kGroup ? nullptr : m_meshes[part.leaf].get();
    }

 private:
    using Meshes = std::vector<std::unique_ptr<CompactMesh>>;

    // Needs the final lists of nodes and matrices. A tolerance from the environment counts only if
    // it is positive and finite; otherwise m_renderedWithin stays empty and the settings of the
    // objects decide.
    void prepare() {
        double tolerance;
        if (qxOS::GetEnv("VOREL_ZQ_FTOL", tolerance, 0) && tolerance > 0 && std::isfinite(tolerance))
            m_renderedWithin = tolerance;
        for (const Dag_node* node : m_nodes) m_shapes.push_back(RenderedShape(node));
        // Sized even when there are no reliefs, because other methods index it for each leaf
        // without asking.
        m_reliefs.resize(m_nodes.size());
        if (!hasReliefs()) return;
        AR_SharedMaps maps;
        for (size_t i = 0; i < m_nodes.size(); ++i)
            if (AR_Relief relief(m_nodes[i], m_toWorld[i], maps); relief)
                m_reliefs[i] = std::make_unique<AR_Relief>(std::move(relief));
    }

    bool hasReliefs() const { return m_task.isRendered && Render_opt.textures; }

    /// Heights and lights go by places in the world: instances can't share what is moved by them.
    bool goesByPlace(Dag_node* node) {
        if (!hasReliefs()) return false;
        // The key is what instances share, so the content of a group is searched once, however
        // many instances it has. The entry starts as false until the search below is done.
        const auto [known, isNew] = m_goByPlace.try_emplace(node->down);
        if (!isNew) return known->second;
        bool goes = isFilled(node, m_task.by) && AR_Relief::isOn(node);
        for (Dag_node* child = DAG_get_first_child(node); child && !goes; child = child->next)
            goes = goesByPlace(child);
        // Looked up anew, because the recursion may have added entries, and a rehash makes the
        // iterator from above invalid.
        return m_goByPlace[node->down] = goes;
    }

    // Returns a leaf, a group with its parts, or a part with neither, which the caller drops.
    // Groups without anything to fill thus vanish from the tree.
    Part partOf(Dag_node* top, Dag_node* node, const qxLinear::AffineMatrix& toWorld) {
        Part part{node};
        if (isFilled(node, m_task.by)) {
            part.leaf = leafOf(top, node, toWorld);
            return part;
        }
        constexpr size_t kMost = 100'000;  // instances in instances can be more than anybody can hold
        for (Dag_node* child = DAG_get_first_child(node); child; child = child->next) {
            // A further instance is walked in full only if its place matters and the list is still
            // short enough. Otherwise it is noted as a repeat, provided the part just before it is
            // the previous instance. With A, B and C as instances in a row, B follows A and C
            // follows B; if A gave no part, B and C give none either.
            const bool isFurther = DAG_get_prev_instance(child);
            if (isFurther && !(goesByPlace(child) && m_nodes.size() < kMost)) {
                if (!part.parts.empty() && part.parts.back().node == DAG_get_prev_instance(child))
                    part.parts.push_back({child, true});
                continue;
            }
            // Matrices apply from left to right: first the child's own, then that of everything
            // above it.
            Part below = partOf(top, child, MO_local_affine(child) * toWorld);
            if (below.leaf != Part::kGroup || !below.parts.empty()) part.parts.push_back(std::move(below));
        }
        return part;
    }

    // Gives the index of the node's mesh and adds an entry only if it needs one. If a node is
    // first met when three leaves are listed, it gets 3, and a later visit returns 3 again unless
    // its place matters.
    size_t leafOf(Dag_node* top, Dag_node* node, const qxLinear::AffineMatrix& toWorld) {
        const bool isOwn = goesByPlace(node);
        const auto [place, isNew] = m_places.try_emplace(node, m_nodes.size());
        if (!isNew && !isOwn) return place->second;
        // A leaf for one place uses that matrix for both purposes. A shared mesh has to serve all
        // ways from the top to the node, so its matrices come from MO_ways_through().
        const MO_Ways ways = isOwn ? MO_Ways{toWorld, toWorld} : MO_ways_through(top, node);
        m_nodes.push_back(node);
        m_toWorld.push_back(ways.first);
        m_widest.push_back(ways.widest);
        return m_nodes.size() - 1;
    }

    // The diagonal of the box in the geometry's own space, or 0 without a box. That is why steps()
    // and flatness() keep their chords at DBL_MIN or more.
    double sizeOf(size_t i) const {
        const zq_mmbox* box = zq_box(m_shapes[i].get());
        return box ? zq_v_dist(box->min, box->max, 3) : 0;
    }

    /// Inside, nothing but the steps decides. Edges are followed closely, or small holes would be lost; but much closer than the inside
    /// lies, and triangles between both would fold.
    nurbs::MeshLimits steps(size_t i, int alongU, int alongV) const {
        // The coarser direction decides: 4 by 2 steps allow 0.01 / 2, half a percent of the size.
        // From 10 steps on, the floor of a thousandth holds.
        const double kOffEdges = std::max(0.001, 0.01 / std::min(alongU, alongV));  // of the size
        nurbs::MeshLimits limits;
        limits.chord = std::max(kOffEdges * sizeOf(i), DBL_MIN);
        limits.stepsU = alongU, limits.stepsV = alongV;
        limits.maxHalvings = 0;
        return limits;
    }
    nurbs::MeshLimits flatness(size_t i, int least, int most, double threshold) const {
        // Where even the finest steps bend more, there is no end to it.
        constexpr double kLeastTurn = 0.001, kLeastFlat = 0.05;
        nurbs::MeshLimits limits;
        // The threshold is a cosine: 0.5 allows a turn of about 1.05 radians, while 1 would allow
        // none and is raised to kLeastTurn. Clamping keeps acos() from returning NaN.
        limits.turn = std::max(std::acos(std::clamp(threshold, 0.0, 1.0)), kLeastTurn);
        limits.chord = std::max(kLeastFlat * sizeOf(i), DBL_MIN);
        // Steps grow by halving, so both ends are rounded up to powers of two. A least of 3 and a
        // most of 20 become 4 and 32; 32 / 4 is 8, which makes three halvings: 8, 16, 32. A most
        // that isn't above the least leaves the first steps as they are.
        const unsigned first = std::bit_ceil(static_cast<unsigned>(std::max(least, 1)));
        const unsigned last = std::bit_ceil(static_cast<unsigned>(std::max(most, 1)));
        limits.stepsU = limits.stepsV = static_cast<int>(first);
        limits.maxHalvings = last > first ? std::bit_width(last / first) - 1 : 0;
        return limits;
    }
    /// So near to the surface, in the world.
    nurbs::MeshLimits within(size_t i, double tolerance) const {
        constexpr double kFinest = 1e-6;
        VODTessParams params;
        params.tolerance = std::max(tolerance, kFinest);
        nurbs::MeshLimits limits;
        // The tolerance is a length in the world, but the surface is measured in the node's own
        // space, so it is converted by the widest matrix.
        limits.chord = MO_tess_params_in(m_widest[i], params).tolerance;
        limits.turn = qxLinear::toRadians(15);
        return limits;
    }
    // The first that applies decides: the tolerance from the environment, the chord deviation if
    // the task asks for tolerances, uniform steps, then flatness. Runs for several leaves at once,
    // so it must only read.
    nurbs::MeshLimits asRendered(size_t i) const {
        const AR_RenderQuality& quality = Render_opt.qualities[size_t(Render_opt.quality)];
        const AR_ObjectInfo* looks = DAG_get_render_info(m_nodes[i], false);
        const AR_Subdivision own = looks ? looks->subdivision : IR_usual_subdivision(m_nodes[i]);
        // Settings for all objects win over the object's own, also over those of objects without
        // render info.
        const AR_Subdivision& s = quality.forAllObjects ? quality.subdivision : own;
        std::optional<double> tolerance = m_renderedWithin;
        if (!tolerance && m_task.by == PolygonTask::By::RendererTolerance)
            tolerance = double{s.chordDeviation > 0 ? s.chordDeviation : AR_Subdivision().chordDeviation};
        if (!tolerance && !s.adaptive) return steps(i, s.uniformU, s.uniformV);
        nurbs::MeshLimits limits =
            tolerance ? within(i, *tolerance)
                      : flatness(i, s.adaptiveMin, s.adaptiveMax, double{s.adaptiveThreshold});
        // Plain flatness is complete here; what follows limits the length of edges, for reliefs
        // and for tolerances.
        if (!tolerance && !m_reliefs[i]) return limits;
        // Heights show only where there are points.
        if (m_reliefs[i]) limits.maxEdge = sizeOf(i) / std::max(s.chordDivisions, 1);
        // The longest chord is a length in the world too and is converted like a tolerance. A
        // maxEdge of 0 means that no relief has set one; otherwise the shorter wins: 0.5 from a
        // relief and 0.2 from here give 0.2.
        VODTessParams longest;
        longest.maxEdgeLength = double{s.maxChordLength};
        const double ownLongest = MO_tess_params_in(m_widest[i], longest).maxEdgeLength;
        if (s.useMaxChord && ownLongest > 0)
            limits.maxEdge = limits.maxEdge > 0 ? std::min(limits.maxEdge, ownLongest) : ownLongest;
        // flatness() may have allowed only a few halvings or none, which could end the division
        // before edges are as short as maxEdge asks.
        limits.maxHalvings = nurbs::MeshLimits().maxHalvings;
        return limits;
    }

    // Each round writes only to its own place in m_meshes, so no lock is needed. A place stays
    // null when there is no geometry, the relief fails, no triangles come out or the user stops.
    // Earlier meshes are dropped first, which lets tessellateByCount() call this repeatedly.
    template <class LimitsOf>
    bool tessellate(const LimitsOf& limitsOf) {
        m_meshes = Meshes(m_nodes.size());
        qxUtil::parallelFor(m_nodes.size(), 1, [&](size_t i) {
            if (m_progress.cancelled()) return;
            const zq_ob* geometry = m_shapes[i].get();
            if (!geometry) return;
            nurbs::MeshLimits limits = limitsOf(i);
            limits.withSides = true;
            nurbs::Tessellation triangles = nurbs::tessellate(geometry, limits);
            // Reliefs move the points of the tessellation, so this has to come before the mesh is
            // made of them.
            if (m_reliefs[i] && !m_reliefs[i]->shape(geometry, triangles)) return;
            qxTess::Mesh made = qxTess::meshOf(triangles);
            if (made.mesh.triangles.empty()) return;
            // From here on the triangles themselves face the way the node shows. wearLooksOf()
            // relies on that when it resets the orientation in the copied looks.
            if (DAG_get_surface_orientation(m_nodes[i])) meshReverse(made.mesh);
            m_meshes[i] = std::make_unique<CompactMesh>(std::move(made.mesh));
        });
        return isAnyThere();
    }
    size_t countMissing() const { return size_t(std::ranges::count_if(m_meshes, std::logical_not<>())); }
    bool isAnyThere() const { return !m_progress.cancelled() && countMissing() < m_meshes.size(); }

    bool tessellateWithin() {
        m_meshes = MO_tessellate_nodes(m_nodes, m_widest, m_task.params, &m_progress);
        return isAnyThere();
    }

    // Missing meshes count as 0. The sum is made in size_t and cut to INT32_MAX, so a huge count
    // can't turn negative.
    int countPolygons() const {
        std::vector<size_t> counts(m_meshes.size());
        qxUtil::parallelFor(counts.size(), 1, [&](size_t i) {
            if (!m_meshes[i]) return;
            counts[i] = m_task.quads ? meshQuads(*m_meshes[i]).size() : m_meshes[i]->triangles.size();
        });
        size_t sum = 0;
        for (const size_t count : counts) sum += count;
        return int(std::min<size_t>(sum, INT32_MAX));
    }

    /// The number of polygons goes by the tolerance, about as one over it. It comes near in steps that cost little, and each step tells
    /// better how it goes.
    bool tessellateByCount() {
        // Each step aims 3 percent below the wanted number, because a result above it may not
        // count. From 90 percent on a result is good enough, and no step aims at more than 30
        // times the last count.
        constexpr double kGrowth = 30, kAim = 0.97, kGood = 0.9, kFirst = 0.05;  // the last one of the size
        constexpr int kMostTries = 12;
        const double wanted = m_task.count;
        Meshes best;
        double tolerance = 0, bestCount = 0;
        // The search starts at a twentieth of the largest leaf, measured in the world. The scale
        // is how much a tolerance changes on its way into the node's space: for 0.5 and a size of
        // 10, the start is 0.05 * 10 / 0.5 = 1.
        for (size_t i = 0; i < m_nodes.size(); ++i) {
            const double scale =
                MO_tess_params_in(m_widest[i], VODTessParams()).tolerance / VODTessParams().tolerance;
            tolerance = std::max(tolerance, kFirst * sizeOf(i) / scale);
        }
        size_t missing = m_nodes.size();  // where there are fewest
        // enough and tooFine are the latest tolerances that gave few enough and too many polygons;
        // 0 means not found yet. The count is taken to go as the tolerance to the power of minus
        // slope.
        double enough = 0, tooFine = 0, before = 0, countBefore = 0, slope = 1;
        for (int tries = 0; tries < kMostTries && tolerance > 0; ++tries) {
            VODTessParams params;
            params.tolerance = tolerance;
            tessellate([&](size_t i) {
                nurbs::MeshLimits limits;
                // Without a limit on the turn, the chord alone decides, so that the count follows
                // the tolerance.
                limits.turn = HUGE_VAL;
                limits.chord = MO_tess_params_in(m_widest[i], params).tolerance;
                return limits;
            });
            if (m_progress.cancelled()) return false;
            const size_t missingNow = countMissing();
            // Having more of the surfaces matters more than the number: a try with fewer failures
            // throws away the best one so far.
            if (missingNow < missing) missing = missingNow, best.clear(), bestCount = 0;
            const bool isDone = missingNow == missing && missing < m_nodes.size();
            // A try that loses surfaces which an earlier one had counts as infinite. It is then
            // treated as too fine, and the next tolerance is at first taken twice as large.
            const double count = isDone ? countPolygons() : HUGE_VAL;
            if (count <= wanted || count - wanted <= m_task.countTolerance) {
                enough = tolerance;
                if (count >= bestCount) bestCount = count, best = std::move(m_meshes);
                if (std::abs(count - wanted) <= m_task.countTolerance || count >= kGood * wanted) break;
            } else {
                tooFine = tolerance;
            }
            // If halving the tolerance turns 100 polygons into 200, the slope is log 2 / log 2 =
            // 1. The clamp keeps a freak pair of counts from causing wild steps.
            if (before > 0 && std::isfinite(count) && count != countBefore)
                slope = std::clamp(std::log(count / countBefore) / std::log(before / tolerance), 0.3, 2.0);
            before = tolerance, countBefore = count;
            // With 1000 wanted, a slope of 1 and 500 counted, the tolerance is multiplied by 500 /
            // 970. With only 10 counted, the aim is 300, and it shrinks to a thirtieth.
            double next =
                std::isfinite(count)
                    ? tolerance * std::pow(count / std::min(kAim * wanted, kGrowth * count), 1 / slope)
                    : tolerance * 2;
            // Once both ends are known, a guess outside them or within 1 percent of one is
            // replaced by their geometric mean: 0.2 for 0.1 and 0.4. Ends less than 5 percent
            // apart end the search.
            if (tooFine > 0 && enough > 0 && !(next > 1.01 * tooFine && next < 0.99 * enough)) {
                if (enough < 1.05 * tooFine) break;
                next = std::sqrt(enough * tooFine);
            }
            tolerance = next;
        }
        // No try was acceptable, or nothing had a size to start from. The coarsest mesh is taken
        // then, even if it has more polygons than wanted.
        if (best.empty())
            return tessellate([](size_t) {
                nurbs::MeshLimits coarsest;
                coarsest.chord = coarsest.turn = HUGE_VAL;
                coarsest.maxHalvings = 0;
                return coarsest;
            });
        // m_meshes may hold a later, worse try or have been moved from, so the best one is put
        // back.
        m_meshes = std::move(best);
        return true;
    }

    const PolygonTask& m_task;
    qxUtil::Progress& m_progress;
    std::vector<Dag_node*> m_nodes;
    std::vector<qxLinear::AffineMatrix> m_toWorld, m_widest;  ///< see MO_Ways
    std::optional<double> m_renderedWithin;  ///< the user's environment says so, whatever objects ask for
    std::vector<RenderedShape> m_shapes;     ///< of each node
    std::vector<std::unique_ptr<const AR_Relief>> m_reliefs;  ///< null for those whose points stay
    // The index that a node got at its first visit, for those that share one mesh.
    std::unordered_map<const Dag_node*, size_t> m_places;
    std::unordered_map<const void*, bool> m_goByPlace;  ///< by what instances share
    Part m_top{nullptr};                                ///< made last: it fills the others
    Meshes m_meshes;
};

// ---- Nodes for them

class Branch {
 public:
    // Takes leaves that are already tessellated, and keeps only references to them and to the
    // task.
    Branch(const Leaves& leaves, const PolygonTask& task) : m_leaves(leaves), m_task(task) {}

    /// Null for a part without triangles at it and below.
    Dag_node* copyOf(const Part& part) const {
        // A leaf that failed has no mesh and no parts, so it runs through the loop below and ends
        // as null.
        if (const CompactMesh* mesh = m_leaves.meshOf(part))
            return showMesh(part.node, *mesh, m_leaves.isMoved(part));
        Dag_node *group = nullptr, *last = nullptr;
        for (const Part& each : part.parts) {
            // Repeats become instances of the last copy made. If that copy came out null, its
            // repeats are left out as well.
            if (each.isShared) {
                if (!last) continue;
                Dag_node* const further = DAG_copy_empty_node(each.node, nullptr);
                DAG_insert_instance(last, further);
                continue;
            }
            last = copyOf(each);
            if (!last) continue;
            // The group is copied only once something is there to go into it, so no empty groups
            // are made.
            if (!group) group = Dag_copy_node_only(part.node);
            DAG_insert_below(group, last);
        }
        return group;
    }

 private:
    Dag_node* showMesh(Dag_node* source, const CompactMesh& mesh, bool isMoved) const {
        Dag_node* node = nullptr;
        if (m_task.asMeshes)
            node = DAG_new_mesh(MO_meshCreate(mesh), "fromNurbs");
        else
            node =
                DAG_new_polyset(m_task.quads ? new PS_Polyset(mesh, meshQuads(mesh)) : new PS_Polyset(mesh),
                                m_task.by == PolygonTask::By::Tolerance ? "pset" : source->name.c_str());
        DAG_copy_attributes(source, node);
        qxDMA::wearLooksOf(source, node);
        // Has to follow wearLooksOf(), which gives the node other render info and would lose the
        // mark.
        if (isMoved) DAG_get_render_info(node, true)->isMoved = true;
        return node;
    }

    const Leaves& m_leaves;
    const PolygonTask& m_task;
};

}  // namespace

// Searches depth first and stops at the first hit. Null has no surfaces.
bool MO_has_surfaces(const Dag_node* node, PolygonTask::By by) {
    if (!node) return false;
    if (isFilled(node, by)) return true;
    const Dag_node* child = DAG_get_first_child(node);
    while (child && !MO_has_surfaces(child, by)) child = child->next;
    return child;
}

Dag_node* MO_make_polygons(Dag_node* node, const PolygonTask& task, qxUtil::Progress* progress) {
    qxUtil::Progress unseen;
    if (!node || !VO_getWorld()) return nullptr;
    Leaves leaves(node, task, progress ? *progress : unseen);
    const bool isAnyThere = leaves.tessellate();
    // Failures are told before the early return, so that the user also hears of them when nothing
    // succeeded.
    for (const Dag_node* failed : leaves.failed())
        api_error_printf("object %s failed to tessellate.", failed->name.c_str());
    if (!isAnyThere) return nullptr;
    Dag_node* made = Branch(leaves, task).copyOf(leaves.top());
    if (!made) return nullptr;
    DAG_insert_beside(VO_getWorld(), made);
    // The copy hangs directly below the world, so it takes over the whole matrix of the source,
    // including the groups above. The nodes below keep their local places.
    MO_set_transform_from_affine(MO_true_global_affine(node, true), made);
    return made;
}

std::vector<std::unique_ptr<CompactMesh>> MO_tessellate_as_rendered(
    std::span<const DagNodeInstance> appearances, bool byTolerance) {
    const PolygonTask task{.by = byTolerance ? PolygonTask::By::RendererTolerance : PolygonTask::By::Renderer,
                           .isRendered = true};
    qxUtil::Progress unseen;
    Leaves leaves(appearances, task, unseen);
    // The result can be ignored: what failed is null in the list, which keeps the order and length
    // of the appearances.
    leaves.tessellate();
    return leaves.takeAll();
}
