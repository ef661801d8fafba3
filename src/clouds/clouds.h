// Point clouds: scanned points that a scene keeps beside its graph. They are seen, picked, moved and cut as a whole, and meshes are
// laid onto them.
//
// The points stay as they were read. Where they are shown is said by one matrix: moving a cloud costs nothing, and moving it back
// gives the same points again. Nothing here can be undone.
#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "base/linear/matrix.h"
#include "base/linear/shapes.h"
#include "meshes/compact_mesh.h"
#include "scene/records.h"

namespace qxGeom {
class ScanTree;
}

struct CD_Cloud {
    enum Flag : uint32_t {
        Visible = 1,
        Picked = 2,
        PartlyPicked = 8,   ///< never with the one before
        HistoryInput = 16,  ///< things are made from it, as who draws the scene has to know
        Cut = 32,           ///< a part of what it was
        Marked = 256,       ///< by programs
    };
    enum Kind : uint32_t {
        Plain = 0,
        Grid = 1,  ///< a range image: a point's number is `row * columns + column`
        PointList = 3,
        FieldList = 4
    };

    // In the scene's list, which begins and ends with a record that is no cloud
    CD_Cloud* next = this;
    CD_Cloud* previous = this;

    std::string name;
    uint32_t flags = Visible;
    Kind kind = Plain;
    int32_t columns = 0, rows = 0;  ///< of a grid

    std::vector<qxGeom::Float3> points;  ///< as they came
    std::vector<int32_t> numbers;        ///< of the points; empty: 0, 1, 2 ...

    DagTransform transform;        ///< what moved the cloud since it was frozen
    qxLinear::AffineMatrix basis;  ///< where the points were before
    /// Around what is shown; it may be larger. Nothing while it has to be worked out.
    std::optional<qxLinear::Range3d> box = qxLinear::Range3d({0, 0, 0}, {0, 0, 0});

    /// What answers questions about places; made by the first one.
    struct Sorted;
    std::shared_ptr<const Sorted> sorted;
    std::shared_ptr<const qxGeom::CompactMesh> skin;  ///< laid onto the points as they came: see meshes.h

    /// For who follows it, to find out that it has gone.
    const std::shared_ptr<const char> life = std::make_shared<char>();

    bool has(Flag flag) const { return (flags & flag) != 0; }
    int32_t numberOf(size_t point) const { return numbers.empty() ? int32_t(point) : numbers[point]; }
};

/// A list as scenes keep it, which frees its clouds. Takes the cloud over, and puts it last.
std::shared_ptr<CD_Cloud> CD_new_list();
void CD_append(CD_Cloud& list, CD_Cloud* cloud);

// ---- The list of the current scene

CD_Cloud* CD_first_cloud();
/// Null behind the last one.
CD_Cloud* CD_next_cloud(const CD_Cloud* cloud);
size_t CD_count_clouds();
/// The first picked one.
CD_Cloud* CD_first_picked_cloud();

/// Last in the list, called "cloud" or like it. Null without a scene.
CD_Cloud* CD_new_cloud();
/// Takes a free name like the one given, "cloud" for null.
void CD_set_name(CD_Cloud& cloud, const char* name);
void CD_delete_cloud(CD_Cloud* cloud);
void CD_delete_all_clouds();

void CD_set_visible(CD_Cloud& cloud, bool on);
/// As a whole.
void CD_set_picked(CD_Cloud& cloud, bool on);

// ---- Points

/// Gives a cloud its points, in a box that may be larger than they need, whose middle becomes the pivot. Without a box it gets theirs.
void CD_set_points(CD_Cloud& cloud, std::vector<qxGeom::Float3> points,
                   std::optional<qxLinear::Range3d> box = std::nullopt);
/// From the points to where they are shown.
qxLinear::AffineMatrix CD_matrix(const CD_Cloud& cloud);
/// Where they are shown, as they came.
std::vector<qxGeom::Float3> CD_points(const CD_Cloud& cloud);
const qxLinear::Range3d& CD_box(CD_Cloud& cloud);

/// One cloud for two or more, with the flags and the transform of the first. The others are gone then. Null, with nothing changed, for
/// fewer, and for the same one twice.
CD_Cloud* CD_merge(std::span<CD_Cloud* const> clouds);

// ---- Places. Pivots are points of the scene; both are in the middle of the points at first.

/// Takes the pivot there.
void CD_move_to(CD_Cloud& cloud, const qxLinear::Point& pivot);
/// Degrees about x, then y, then z, about the pivot.
void CD_set_rotation(CD_Cloud& cloud, const qxLinear::Vector& degrees);
/// Factors below a millionth become one, with their sign.
void CD_set_scale(CD_Cloud& cloud, const qxLinear::Vector& factors);
/// Nothing moves.
void CD_set_pivots(CD_Cloud& cloud, const qxLinear::Point& pivot);
/// Makes the place where the cloud is the one that it starts from. The pivots stay.
void CD_freeze(CD_Cloud& cloud);

// ---- Parts

enum class CD_Keep { Inside, Outside, Both };
/// The cloud keeps a part of its points; with `Both` the others become a new cloud. What lies on the box is inside. False, and nothing
/// changed, for a box without size.
bool CD_cut(CD_Cloud& cloud, const qxLinear::Range3d& box, CD_Keep keep, CD_Cloud** others = nullptr);
/// The same with what is seen in a rectangle of a view: x and y from -1 to 1, and the matrix that takes points of the scene there.
bool CD_cut_seen(CD_Cloud& cloud, const qxLinear::ProjMatrix& toView, const qxLinear::Range2d& rectangle,
                 CD_Keep keep, CD_Cloud** others = nullptr);

// ---- Questions. Nothing without points.

std::optional<qxLinear::Point> CD_nearest_point(CD_Cloud& cloud, const qxLinear::Point& to);
std::vector<qxLinear::Point> CD_points_within(CD_Cloud& cloud, const qxLinear::Point& to, double radius);
/// Where a ray meets the cloud: on the ray, beside the nearest point. A point further away than `most` doesn't count.
std::optional<qxLinear::Point> CD_hit(CD_Cloud& cloud, const qxLinear::Point& origin,
                                      const qxLinear::Vector& direction, double most);
