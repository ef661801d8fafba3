// Which clusters move which vertices, and by how much.
#include <algorithm>

#include "animation/clusters/moved_shapes.h"
#include "base/memory.h"
#include "geometry/control_vertices.h"
#include "scene/hanging/hangers.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/vertices.h"

namespace {

std::vector<const Dag_node*> leftAlone;  ///< their geometry is about to be replaced

bool isInOrder(const Cl_Cluster* a, const Cl_Cluster* b) {
    return a->age > b->age;
}

std::vector<Cl_Cluster*> moversOf(const Cl_Shape& shape, int kind, const void* vertex) {
    std::vector<Cl_Cluster*> movers = shape.over;
    const auto add = [&](Cl_Cluster* cluster) {
        if (std::ranges::find(movers, cluster) == movers.end()) movers.push_back(cluster);
    };
    for (Cl_Cluster* cluster : CL_clusters_of_item(kind, vertex)) {
        add(cluster);
        std::ranges::for_each(CL_clusters_over(cluster->node), add);
    }
    std::ranges::sort(movers, isInOrder);
    return movers;
}

/// Percentages of clusters that have let go of the vertex stay for their return.
std::vector<Cl_Share> sharesOf(const std::vector<Cl_Cluster*>& movers, const Cl_Mix* former) {
    std::vector<Cl_Share> shares;
    for (Cl_Cluster* cluster : movers) shares.push_back({cluster, 1, true});
    if (!former) return shares;
    for (const Cl_Share& old : former->shares) {
        const auto share = std::ranges::find(shares, old.cluster, &Cl_Share::cluster);
        if (share != shares.end())
            share->percentage = old.percentage;
        else if (old.percentage != 1)
            shares.push_back({old.cluster, old.percentage, false});
    }
    std::ranges::sort(shares, isInOrder, &Cl_Share::cluster);
    return shares;
}

std::shared_ptr<Cl_Mix> mixOf(Cl_Shape& shape, const std::vector<Cl_Share>& shares) {
    for (auto [known, last] = shape.mixes.equal_range(shares); known != last; ++known)
        if (auto mix = known->second.lock()) return mix;
    auto mix = std::make_shared<Cl_Mix>();
    mix->shares = shares;
    mix->acts = std::ranges::any_of(shares, &Cl_Share::acts);
    shape.mixes.emplace(shares, mix);
    if (shape.mixes.size() > shape.mixesToClean) {
        std::erase_if(shape.mixes, [](const auto& each) { return each.second.expired(); });
        shape.mixesToClean = 2 * shape.mixes.size() + 64;
    }
    return mix;
}

Cl_Pre_tm& frameFor(Cl_Shape& shape, Cl_Cluster* cluster) {
    if (Cl_Pre_tm* frame = CL_find_frame(&shape, cluster)) return *frame;
    Cl_Pre_tm& frame = shape.frames.emplace_back();
    frame.cluster = cluster;
    CL_put_frame(frame, MO_true_global_affine(shape.node, true));
    cluster->shapes.emplace(shape.number, &shape);
    return frame;
}

void putMix(Cl_Shape& shape, Cl_Percent& percent, const std::vector<Cl_Share>& shares) {
    const auto former = std::exchange(percent.mix, mixOf(shape, shares));
    for (const Cl_Share& share : shares)
        if (share.acts) ++frameFor(shape, share.cluster).vertices;
    if (former)
        for (const Cl_Share& share : former->shares)
            if (Cl_Pre_tm* frame = share.acts ? CL_find_frame(&shape, share.cluster) : nullptr)
                --frame->vertices;
    shape.isStale = true;
}

bool findMovers(Cl_Shape& shape, int kind, void* vertex, CL_Arrival arrival) {
    const std::vector<Cl_Cluster*> movers = moversOf(shape, kind, vertex);
    Cl_Percent* percent = CL_get_percent(kind, vertex);
    if (!percent && movers.empty()) return false;
    const bool isNew = !percent;
    if (isNew) {
        percent = CL_new_percent(kind, vertex);
        MO_get_cv_hpos(vertex, kind, percent->placed.data());
        percent->unmoved = percent->placed;
    }
    const std::vector<Cl_Share> shares = sharesOf(movers, percent->mix.get());
    if (percent->mix && percent->mix->shares == shares) return false;

    const bool wasMoved = percent->isMoved();
    putMix(shape, *percent, shares);
    if (!percent->isMoved()) {
        if (!wasMoved || percent->unmoved == percent->placed) return true;
        percent->placed = percent->unmoved;
        MO_setPW(vertex, kind, percent->unmoved.data());
        shape.hasReleased = true;
    } else if (!wasMoved) {
        Cl_Place found;
        MO_get_cv_hpos(vertex, kind, found.data());
        // What returns, or comes from a file, has its unmoved place, unless it was edited meanwhile.
        if (found != percent->placed) percent->unmoved = percent->placed = found;
        if (isNew && arrival == CL_Arrival::Stays)
            if (const auto back = CL_matrix_now(shape, *percent->mix).inverse())
                percent->unmoved = CL_moved(found, *back);
    }
    return true;
}

}  // namespace

void CL_leave_vertices(Dag_node* node, bool on) {
    if (on)
        leftAlone.push_back(node);
    else if (const auto last = std::ranges::find(leftAlone, node); last != leftAlone.end())
        leftAlone.erase(last);
}
bool CL_are_vertices_left(const Dag_node* node) {
    return !leftAlone.empty() && std::ranges::find(leftAlone, node) != leftAlone.end();
}

bool CL_find_movers(Dag_node* node, CL_Arrival arrival) {
    if (!CL_can_move(node) || CL_are_vertices_left(node)) return false;
    const std::vector<Cl_Cluster*> over = CL_clusters_over(node);
    Cl_Shape* shape = CL_get_shape(node);
    if (!shape && over.empty()) return false;
    if (!shape) shape = CL_new_shape(node);
    shape->over = over;
    bool hasChanged = false;
    CL_for_each_vertex(
        node, [&](int kind, void* vertex) { hasChanged |= findMovers(*shape, kind, vertex, arrival); });
    return hasChanged;
}

bool CL_find_movers_of_vertex(int kind, void* vertex, CL_Arrival arrival) {
    Dag_node* node = MO_get_item_dag_node(kind, vertex);
    if (!CL_can_move(node)) return false;
    Cl_Shape* shape = CL_get_shape(node);
    if (!shape) {
        shape = CL_new_shape(node);
        shape->over = CL_clusters_over(node);
    }
    return !CL_are_vertices_left(node) && findMovers(*shape, kind, vertex, arrival);
}

// ---- Percentages

const Cl_Share* CL_find_share(const Cl_Percent* percent, const Cl_Cluster* cluster) {
    if (!percent || !percent->mix) return nullptr;
    const auto& shares = percent->mix->shares;
    const auto share = std::ranges::find(shares, cluster, &Cl_Share::cluster);
    return share != shares.end() && share->acts ? &*share : nullptr;
}

void CL_put_percentage(int kind, void* vertex, const Cl_Cluster* cluster, double percentage) {
    Cl_Percent* percent = CL_get_percent(kind, vertex);
    if (!CL_find_share(percent, cluster)) return;
    std::vector<Cl_Share> shares = percent->mix->shares;
    std::ranges::find(shares, cluster, &Cl_Share::cluster)->percentage = percentage;
    putMix(*CL_get_shape(MO_get_item_dag_node(kind, vertex)), *percent, shares);
}

// ---- Files

void CL_restore_frame(Dag_node* node, Cl_Cluster* cluster, const qxLinear::AffineMatrix& matrix) {
    if (!CL_can_move(node) || !cluster) return;
    Cl_Shape* shape = CL_get_shape(node);
    CL_put_frame(frameFor(shape ? *shape : *CL_new_shape(node), cluster), matrix);
}

void CL_restore_percent(int kind, void* vertex, const Cl_Place& unmoved, std::vector<Cl_Share> shares) {
    Dag_node* node = MO_get_item_dag_node(kind, vertex);
    if (!CL_can_move(node) || CL_get_percent(kind, vertex)) return;
    Cl_Shape* shape = CL_get_shape(node);
    if (!shape) shape = CL_new_shape(node);
    for (Cl_Share& share : shares) {
        share.acts = false;
        frameFor(*shape, share.cluster);
    }
    std::ranges::sort(shares, isInOrder, &Cl_Share::cluster);
    Cl_Percent* percent = CL_new_percent(kind, vertex);
    MO_get_cv_hpos(vertex, kind, percent->placed.data());
    percent->unmoved = unmoved;
    putMix(*shape, *percent, shares);
}

// ---- Clusters that go for good

void CL_forget_cluster(Cl_Cluster* cluster) {
    for (const auto& [number, shape] : cluster->shapes) {
        std::erase_if(shape->frames, [=](const Cl_Pre_tm& frame) { return frame.cluster == cluster; });
        std::erase(shape->over, cluster);
        for (auto& [key, known] : std::exchange(shape->mixes, {})) {
            const auto mix = known.lock();
            if (!mix) continue;
            std::erase_if(mix->shares, [=](const Cl_Share& share) { return share.cluster == cluster; });
            shape->mixes.emplace(mix->shares, mix);
        }
    }
    cluster->shapes.clear();
}
