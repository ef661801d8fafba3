// Control vertices seen from the scene: the node that a vertex belongs to, and its geometry as it lies in the world.
#pragma once
#include <memory>
#include <span>

#include "base/linear/matrix.h"
#include "nurbs/fwd.h"

struct Dag_node;
struct Dag_path;

// ---- Owners, by the kind numbers of picked items: 69 a curve's vertex, 70 a surface's, 91 a mesh vertex

enum MO_OwnerStatus { MO_OWNER_FOUND = 0, MO_OWNER_NO_ITEM = 1, MO_OWNER_OTHER_KIND = 4, MO_OWNER_NONE = 12 };

/// The first instance of the node. Asked often, it costs little: the owners of the whole scene are looked up at once.
Dag_node* MO_get_item_dag_node(int kind, const void* item, int* status = nullptr);
/// While one lives the scene doesn't change: what belonged to no node belongs to none the next time either. Without it, each such
/// question looks through the whole scene again.
class MO_OwnersStay {
 public:
    MO_OwnersStay();
    ~MO_OwnersStay();
    MO_OwnersStay(const MO_OwnersStay&) = delete;
    MO_OwnersStay& operator=(const MO_OwnersStay&) = delete;
};
/// Takes note of the owners below a node whose geometry is new.
void MO_cache_node_owners(Dag_node* node);

// ---- Points between a node's own space and the world, whether or not a construction plane is active

void MO_points_to_world(const Dag_node* node, std::span<qxLinear::Point> points);
void MO_points_to_local(const Dag_node* node, std::span<qxLinear::Point> points);

/// Takes a vertex to a place in the world; the weight counts for control vertices. Undoable but for mesh vertices. False,
/// and nothing happens, when the node has no such vertex.
bool MO_move_cv_world(int kind, void* item, Dag_node* node, const qxLinear::HPoint& place);

// ---- Geometry in the world

/// The control points of a curve or surface, or a polyset's vertices, stand elsewhere while one lives, and get their very values back.
class MO_MovedCvs {
 public:
    MO_MovedCvs(Dag_node* node, const qxLinear::AffineMatrix& matrix);
    ~MO_MovedCvs();
    MO_MovedCvs(MO_MovedCvs&&) noexcept;
    MO_MovedCvs& operator=(MO_MovedCvs&&) = delete;

 private:
    struct Saved;
    std::unique_ptr<Saved> m_saved;
};
/// Takes them where they lie in the world.
[[nodiscard]] MO_MovedCvs MO_transform_node_cvs_to_world(Dag_node* node);
/// From there on through a matrix.
[[nodiscard]] MO_MovedCvs MO_transform_node_cvs(Dag_node* node, const qxLinear::AffineMatrix& matrix);

/// A transformed copy; null for null. It can take along what the curve was built as.
zq_spline* MO_copy_spline_transformed(const zq_spline* spline, const qxLinear::AffineMatrix& matrix,
                                      bool withAttributes);
/// A curve as it lies in the world where the path leads. Null for other nodes.
zq_spline* MO_copy_curve_transformed(const Dag_node* node, const Dag_path* path, bool withAttributes);
