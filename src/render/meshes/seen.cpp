/*
 * Works out which triangles of a body a view can show, and hands them on as points in the camera's
 * space. Bodies wholly beyond one side of the picture are dropped by their box. For the others,
 * the points are transformed, triangles that face away are left out where planes were prepared for
 * the mesh, and those that cross the near or far plane are cut. Cutting appends points after the
 * mesh's own and records where on which edge each lies, so normals and texture places are worked
 * out only when a corner is asked for. The result is a buffer that can be used again for body
 * after body.
 */
#include "render/meshes/seen.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>

#include "meshes/texture_places.h"
#include "render/meshes/bodies.h"
#include "scene/places/view_boxes.h"
#include "scene/viewing/aim.h"
#include "scene/viewing/cameras.h"

using qxGeom::Float3, qxGeom::Triangle;
using qxLinear::AffineMatrix, qxLinear::AffineMatrixFlt, qxLinear::ProjMatrix;
using qxLinear::Point, qxLinear::Vector, qxLinear::VectorFlt;

namespace {

bool isSound(const AR_View& view) {
    // The near plane of a perspective has to lie before the eye. Comparisons with no number are
    // false, so such distances fail, too.
    return view.farClip > view.nearClip && std::isfinite(view.farClip) && std::isfinite(view.nearClip) &&
           (view.nearClip > 0 || !view.isPerspective);
}

/// To where x, y and z from -w to w are seen.
ProjMatrix pictureOf(const AR_View& view) {
    const double depth = view.farClip - view.nearClip, middle = view.farClip + view.nearClip;
    ProjMatrix picture;
    for (const int axis : {0, 1}) picture[axis][axis] = view.reach[axis] > 0 ? 1 / view.reach[axis] : 0;
    // With planes at 1 and 3, a perspective takes z = -1 to -1 with w = 1, and z = -3 to 3 with w
    // = 3, the two ends of -w to w. A parallel view has w = 1 throughout and takes the same two to
    // -1 and 1.
    picture[2][2] = -(view.isPerspective ? middle : 2) / depth;
    picture[3][2] = -(view.isPerspective ? 2 * view.farClip * view.nearClip : middle) / depth;
    picture[2][3] = view.isPerspective ? -1 : 0;
    picture[3][3] = view.isPerspective ? 0 : 1;
    return picture;
}

bool isOutside(const AR_Body& body, const AR_View& view) {
    const ProjMatrix picture = pictureOf(view);
    const auto beyond = [&](const AffineMatrix& toWorld) {
        return MO_sides_beyond(ProjMatrix(toWorld * view.fromWorld) * picture, body.box);
    };
    // What passes by on one side isn't seen on its way either.
    const unsigned sides = beyond(body.toWorld);
    // A moving body is left out only if it is beyond the same side at both ends. One that goes
    // from the left of the picture to the right has no side in common and may be seen between.
    return sides && (!body.toWorldLater || (sides & beyond(*body.toWorldLater)));
}

using Four = float __attribute__((vector_size(16)));

/// False when some point came out as no number.
bool place(const std::vector<Float3>& from, const AffineMatrix& matrix, std::vector<Float3>& to) {
    const AffineMatrixFlt m(matrix);
    const auto row = [&](int i) { return Four{m[i][0], m[i][1], m[i][2], 0}; };
    const Four x = row(0), y = row(1), z = row(2), move = row(3);
    to.resize(from.size());
    Four doubt = {};
    for (size_t i = 0; i < from.size(); ++i) {
        const Four point = from[i][0] * x + from[i][1] * y + from[i][2] * z + move;
        // Copies the first three of the four numbers; the fourth is only there to fill the
        // register.
        std::memcpy(to[i].data(), &point, sizeof to[i]);
        doubt += point * 0;  // what isn't finite doesn't become 0
    }
    // Infinity times 0 is no number, which carries through the sum and equals nothing, so a single
    // bad point makes this false.
    return doubt[0] + doubt[1] + doubt[2] == 0;
}

constexpr size_t kPatch = 16;  // triangles that are neighbours

/// Where a point lies: bits for beyond a plane, and for no number.
enum Outside : uint8_t { BeforeNear = 1, BehindFar = 2, Nowhere = 4 };

template <size_t N>
std::array<float, N> between(const std::array<float, N>& a, const std::array<float, N>& b, float part) {
    std::array<float, N> result;
    for (size_t k = 0; k < N; ++k) result[k] = float(std::lerp(double{a[k]}, double{b[k]}, double{part}));
    return result;
}

Float3 directionOf(VectorFlt v) {
    // A vector without direction gives zeros rather than a division by its length.
    return v.normalize() ? Float3{v[0], v[1], v[2]} : Float3{};
}

}  // namespace

AR_Sides::AR_Sides(const qxGeom::CompactMesh& mesh) {
    Point low, high;
    // Planes are taken relative to the middle of the box, since far from the origin their
    // distances would lose precision as floats.
    if (meshBoundingBox(mesh, low.data(), high.data())) m_middle = low + (high - low) / 2;
    std::vector<Four> planes;
    for (const Triangle& t : mesh.triangles) {
        const auto at = [&](size_t k) { return Point(mesh.vertices[size_t(t[k])].data()) - m_middle; };
        const Vector a = at(0);
        Vector up = cross(at(1) - a, at(2) - a);
        up.normalize();
        planes.push_back(Four{float(up[0]), float(up[1]), float(up[2]), float(dot(up, a))});
    }
    for (size_t start = 0; start < planes.size(); start += kPatch) {
        // Keeps the range of each of the four numbers over the patch, as its middle and half its
        // width: values from 0.2 to 0.6 are stored as 0.4 and 0.2. One test with these can settle
        // 16 triangles.
        Four least = planes[start], most = least;
        for (size_t i = start; i < std::min(start + kPatch, planes.size()); ++i) {
            least = planes[i] < least ? planes[i] : least;
            most = planes[i] > most ? planes[i] : most;
        }
        m_patches.push_back({(least + most) / 2, (most - least) / 2});
    }
    // Filled up with zeros to whole patches, 20 triangles to 32 planes, so that reading four at a
    // time never runs past the end. This has to follow the patches, whose ranges the zeros would
    // widen.
    planes.resize((planes.size() + kPatch - 1) / kPatch * kPatch);
    for (size_t i = 0; i < planes.size(); i += 4) {
        const Four &p = planes[i], &q = planes[i + 1], &r = planes[i + 2], &s = planes[i + 3];
        // Turned about, so that the first numbers of four planes lie together, then the second
        // ones, and so on; four triangles are then tested with one set of operations.
        m_planes.push_back({Four{p[0], q[0], r[0], s[0]}, Four{p[1], q[1], r[1], s[1]},
                            Four{p[2], q[2], r[2], s[2]}, Four{p[3], q[3], r[3], s[3]}});
    }
}

void AR_Sides::appendFacing(const AffineMatrix& toCamera, bool isPerspective,
                            const std::vector<Triangle>& from, std::vector<Triangle>& to) const {
    // The eye as the mesh sees it, times the determinant: flat bodies have no way back from the camera.
    const Vector x = toCamera.axis(0), y = toCamera.axis(1), z = toCamera.axis(2);
    const Vector toEye = isPerspective ? -Vector(m_middle * toCamera) : Vector(0, 0, 1);
    const double determinant = toCamera.det3x3();
    // The cross products are the inverse's columns times the determinant. With the last number, a
    // plane's product with these is the determinant times the eye's height above the triangle. In
    // a parallel view the eye is a direction, so the distance drops out.
    const double numbers[] = {dot(cross(y, z), toEye), dot(cross(z, x), toEye), dot(cross(x, y), toEye),
                              isPerspective ? -determinant : 0};
    double most = 0;
    for (const double each : numbers) most = std::max(most, std::abs(each));
    Four eye, size;
    for (size_t i = 0; i < 4; ++i) {
        // Dividing by the largest keeps the floats within -1 to 1, and its sign takes out that of
        // the determinant, so that less than 0 means facing away for mirrored bodies as well.
        eye[i] = float(numbers[i] / (determinant < 0 ? -most : most));
        size[i] = std::abs(eye[i]);
    }
    const auto sum = [](Four a, Four b) {
        const Four each = a * b;
        return (each[0] + each[1]) + (each[2] + each[3]);
    };

    size_t begun = 0, end = 0;  // neighbours that all face the eye are copied together
    const auto flush = [&] {
        to.insert(to.end(), from.begin() + ptrdiff_t(begun), from.begin() + ptrdiff_t(end));
    };
    for (size_t i = 0; i < m_patches.size(); ++i) {
        // No plane of the patch can differ from the middle's result by more than the reach. With
        // 0.3 and 0.1 all of them face the eye, with -0.3 and 0.1 none does, and with 0.05 and 0.1
        // each has to be tested.
        const float middle = sum(m_patches[i].middle, eye), reach = sum(m_patches[i].reach, size);
        if (middle + reach < 0) continue;
        const size_t first = i * kPatch, last = std::min(first + kPatch, from.size());
        if (middle - reach >= 0) {
            // A patch right after the run lengthens it; after a gap, the run is written out and a
            // new one starts here.
            if (end != first) flush(), begun = first;
            end = last;
            continue;
        }
        // The run goes out before this patch's own triangles, which keeps the order of the mesh.
        flush(), begun = end = last;
        std::array<int32_t, kPatch> isAway;  // 0 or -1
        for (size_t k = 0; k < kPatch; k += 4) {
            const Planes& p = m_planes[(first + k) / 4];
            const auto four = p.a * eye[0] + p.b * eye[1] + p.c * eye[2] + p.d * eye[3] < 0;
            std::memcpy(&isAway[k], &four, sizeof four);
        }
        std::array<Triangle, kPatch> facing;
        size_t kept = 0;
        for (size_t k = first; k < last; ++k) {
            facing[kept] = from[k];  // whether it stays is anybody's guess: no branch
            // A triangle that faces away adds 0, so the next one overwrites it. Filled-up planes
            // lie beyond `last` and are never looked at.
            kept += size_t(1 + isAway[k - first]);
        }
        to.insert(to.end(), facing.begin(), facing.begin() + ptrdiff_t(kept));
    }
    flush();
}

bool AR_Seen::facesAway(const Triangle& t) const {
    const Float3 &a = points[size_t(t[0])], &b = points[size_t(t[1])], &c = points[size_t(t[2])];
    const VectorFlt up = cross(VectorFlt(b[0] - a[0], b[1] - a[1], b[2] - a[2]),
                               VectorFlt(c[0] - a[0], c[1] - a[1], c[2] - a[2]));
    // In a perspective the eye is the origin, so the corner itself is the direction of sight; a
    // normal that goes along with it faces away. In a parallel view sight goes down the z axis.
    return m_isPerspective ? dot(up, VectorFlt(a.data())) > 0 : up[2] < 0;
}

AR_Seen::Corner AR_Seen::at(int32_t point) const {
    const size_t place = size_t(point), count = m_mesh->vertices.size();
    if (place < count)
        return {m_mesh->normals.empty() ? Float3{}
                                        : directionOf(VectorFlt(m_mesh->normals[place].data()) * m_normals),
                m_mesh->uvs.empty() ? qxGeom::Float2{} : meshTexturePlace(*m_mesh, place)};
    // Numbers from the mesh's vertex count on are points made by cutting, in the order they were
    // made. One on the far plane may lie on an edge that ends in one on the near plane, so the
    // ends are worked out in the same way.
    const Cut& cut = m_cuts[place - count];
    const Corner a = at(cut.from), b = at(cut.to);  // these were cut by the other plane at most
    return {directionOf(VectorFlt(between(a.normal, b.normal, cut.part).data())),
            between(a.uv, b.uv, cut.part)};
}

AR_Seen::Corner AR_Seen::corner(size_t triangle, size_t corner) const {
    const Triangle& t = triangles[triangle];
    Corner result = at(t[corner]);
    // Bodies without prepared planes keep the triangles seen from behind, whose normals are turned
    // towards the eye here.
    if (m_showsBothSides && facesAway(t))
        for (float& each : result.normal) each = -each;
    return result;
}

class AR_Sight {
 public:
    AR_Sight(const AR_Body& body, const AR_View& view, AR_Seen& seen)
        : m_body(body),
          m_view(view),
          m_seen(seen),
          m_near(float(-view.nearClip)),
          m_far(float(-view.farClip)) {}

    void look() {
        const AffineMatrix toCamera = m_body.toWorld * m_view.fromWorld;
        const qxGeom::CompactMesh& mesh = *m_body.mesh;
        // The later points decide this, too: if any of either set isn't finite, the box can't be
        // relied on below, and each point is looked at.
        bool areFinite = place(mesh.vertices, toCamera, m_seen.points);
        if (m_body.toWorldLater)
            areFinite &= place(mesh.vertices, *m_body.toWorldLater * m_view.fromWorld, m_seen.laterPoints);
        // Corners read normals and texture places from this mesh later, so it has to stay as it is
        // until then.
        m_seen.m_mesh = m_body.mesh;
        m_seen.m_cuts.clear();
        m_seen.m_normals = AffineMatrixFlt(toCamera.normalMatrix());
        m_seen.m_isPerspective = m_view.isPerspective;

        m_seen.m_showsBothSides = !m_body.sides;

        if (m_body.sides)
            m_body.sides->appendFacing(toCamera, m_view.isPerspective, mesh.triangles, m_seen.triangles);
        else
            m_seen.triangles = mesh.triangles;
        // A mirroring matrix turns the triangles' winding around. It is restored only after the
        // choice of facing ones, which takes the mirroring into account by itself and expects the
        // mesh's own triangles.
        if (toCamera.det3x3() < 0)
            for (Triangle& t : m_seen.triangles) std::swap(t[1], t[2]);
        if (!(areFinite && isBetweenPlanes()) && classify()) cut();
    }

 private:
    /// As the box tells, which is quicker than a look at each point.
    bool isBetweenPlanes() const {
        const auto isBetween = [&](const AffineMatrix& toWorld) {
            const AffineMatrix toCamera = toWorld * m_view.fromWorld;
            for (int i = 0; i < 8; ++i) {
                const auto side = [&](int axis) {
                    // Each bit of i picks one end of the box along an axis: 5 is the largest x,
                    // the smallest y and the largest z.
                    return (i >> axis & 1 ? m_body.box.max : m_body.box.min)[axis];
                };
                const double z = (Point(side(0), side(1), side(2)) * toCamera)[2];
                constexpr double kRounding = 1e-5;
                // With planes at 1 and 100, z has to lie between -1.00001 and -99.999. The margin
                // allows for the points being rounded to floats, which could put one just beyond a
                // plane that the box only touches.
                if (!(z < m_near * (1 + kRounding) && z > m_far * (1 - kRounding))) return false;
            }
            return true;
        };
        return isBetween(m_body.toWorld) && (!m_body.toWorldLater || isBetween(*m_body.toWorldLater));
    }

    int outside(size_t point) const {
        const Float3& p = m_seen.points[point];
        float sum = p[0] + p[1] + p[2];
        if (m_body.toWorldLater)
            for (const float each : m_seen.laterPoints[point]) sum += each;
        // The later position counts only for being a number; the planes are compared with the
        // first one.
        return (p[2] > m_near) * BeforeNear | (p[2] < m_far) * BehindFar | !std::isfinite(sum) * Nowhere;
    }
    /// False where all points lie between the planes.
    bool classify() {
        m_outside.resize(m_seen.points.size());
        int any = 0;
        // Goes through all points without stopping early, since cutting needs the bits of each.
        for (size_t i = 0; i < m_outside.size(); ++i) any |= m_outside[i] = uint8_t(outside(i));
        return any != 0;
    }

    void cut() {
        std::vector<Triangle> crossing;
        size_t kept = 0;
        // By value, as the list is packed in place, and the slot being written may be the one
        // being read.
        for (const Triangle t : m_seen.triangles) {
            const auto at = [&](size_t i) { return m_outside[size_t(t[i])]; };
            const int any = at(0) | at(1) | at(2);
            m_seen.triangles[kept] = t;
            kept += size_t(any == 0);
            // A bit that all three share means the whole triangle is beyond one plane, and it is
            // dropped, as are those with a point that is no number. One point before the near
            // plane and another behind the far one share no bit, so that triangle is cut.
            if (any && !(any & Nowhere) && !(at(0) & at(1) & at(2))) crossing.push_back(t);
        }
        // Cutting appends to this list, so it has to be shortened to the kept ones first.
        m_seen.triangles.resize(kept);
        for (const Triangle& t : crossing) cut(t);
    }

    /// By one plane after the other. New points are reckoned from the inner end of an edge, so that neighbours agree on them.
    void cut(const Triangle& t) {
        m_polygon.assign(t.begin(), t.end());
        for (const bool isNear : {true, false}) {
            const float plane = isNear ? m_near : m_far;
            const auto isInside = [&](int32_t point) {
                const float z = m_seen.points[size_t(point)][2];
                return isNear ? z <= plane : z >= plane;
            };
            m_kept.clear();
            for (size_t i = 0; i < m_polygon.size(); ++i) {
                const int32_t a = m_polygon[i], b = m_polygon[(i + 1) % m_polygon.size()];
                // Keeps inner points and adds one wherever an edge passes through the plane. With
                // one corner cut off, a triangle becomes a quadrilateral and then two triangles;
                // if nothing is left inside, the polygon is empty and gives none.
                if (isInside(a)) m_kept.push_back(a);
                if (isInside(a) != isInside(b))
                    m_kept.push_back(isInside(a) ? meet(plane, a, b) : meet(plane, b, a));
            }
            m_polygon.swap(m_kept);
        }
        for (size_t i = 2; i < m_polygon.size(); ++i)
            m_seen.triangles.push_back({m_polygon[0], m_polygon[i - 1], m_polygon[i]});
    }

    int32_t meet(float plane, int32_t from, int32_t to) {
        // Copies, since appending a point may move the list in memory.
        const Float3 a = m_seen.points[size_t(from)], b = m_seen.points[size_t(to)];
        // One end is inside and the other isn't, so their z differ and the divisor isn't 0. From
        // -3 to 0 with a plane at -1, the part is 2/3.
        const auto part = float((double{plane} - a[2]) / (double{b[2]} - a[2]));
        const Float3 on = between(a, b, part);
        // Takes z from the plane itself rather than the blend, so that rounding can't put the
        // point beyond the plane it was cut by.
        m_seen.points.push_back({on[0], on[1], plane});
        if (m_body.toWorldLater)
            m_seen.laterPoints.push_back(
                between(m_seen.laterPoints[size_t(from)], m_seen.laterPoints[size_t(to)], part));
        // One cut for each new point keeps the two lists in step, which is how a corner finds its
        // cut by number.
        m_seen.m_cuts.push_back({from, to, part});
        return int32_t(m_seen.points.size()) - 1;
    }

    const AR_Body& m_body;
    const AR_View& m_view;
    AR_Seen& m_seen;
    const float m_near, m_far;  ///< where the planes lie on the z axis
    std::vector<uint8_t> m_outside;
    std::vector<int32_t> m_polygon, m_kept;
};

AR_View AR_view_of(const AR_camera_info* camera, double aspect) {
    AR_View view;
    if (!camera) return view;
    if (const auto inverse = CAM_get_frame(camera).inverse()) view.fromWorld = *inverse;
    view.isPerspective = camera->kind == AR_camera_info::Perspective;
    view.nearClip = camera->nearClip;
    view.farClip = camera->farClip;
    constexpr double kMillimetres = 25.4;  // in an inch
    const double distance = double{camera->focalLength[0]} / kMillimetres;
    // Parallel cameras, and lenses or pictures without a size, keep the reach that a view starts
    // with.
    if (!view.isPerspective || !(distance > 0) || !(aspect > 0)) return view;
    const auto reach = [&](int way) {
        // Half the film and its shift to either side, over the distance: how far sight spreads for
        // each unit of depth.
        return (double{camera->filmBack[way]} / 2 + std::abs(double{camera->filmOffset[way]})) / distance;
    };
    // Wide enough whether the film's width or its height fills the picture: reaches of 0.5 and 0.3
    // with an aspect of 2 give 0.6 and 0.3.
    view.reach[0] = std::max(reach(0), reach(1) * aspect);
    view.reach[1] = std::max(reach(1), reach(0) / aspect);
    return view;
}

void AR_see(const AR_Body& body, const AR_View& view, AR_Seen& seen) {
    // Facing triangles are appended, so those of the last body have to go first. Later points are
    // written only for a body that moves, so old ones would otherwise remain for one that doesn't.
    seen.triangles.clear();
    if (!body.toWorldLater) seen.laterPoints.clear();
    if (body.mesh && isSound(view) && !isOutside(body, view)) return AR_Sight(body, view, seen).look();
    seen.points.clear(), seen.laterPoints.clear();
}
