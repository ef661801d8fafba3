/*
 * Finds out whether a cage is its own image under several mirrors and turns, and carries later
 * edits over to the images. Points within the tolerance share a place, and faces are matched by
 * the places of their corners, which tells for each layer which vertex is whose image. Edits then
 * spread along these lists until they come back to what is done. The lists go by vertex number, so
 * the cage has to be numbered in `apply` as it was in `find`.
 */
#include "modelling/cage_symmetry.h"

#include <algorithm>
#include <map>
#include <numbers>
#include <set>

#include "base/linear/matrix.h"
#include "meshes/near_points.h"

using qxDGD::SubdivControlCage;
using qxGeom::kNone;
using qxLinear::Point;
using qxLinear::Vector;

namespace qxDGA {

namespace {

// For turns this is one step only, 90 degrees for 4, and the other images come from repeating it.
// A mirror at the origin with axis (2, 0, 0) takes (3, 1, 0) to (-3, 1, 0). The axis must have a
// length, which `find` checks first.
Point imageOf(const Point& point, const SymmetryLayer& layer) {
    const Vector axis = layer.axis / layer.axis.length(), arm = point - layer.origin;
    if (layer.turns == 0) return point - axis * (2 * (dot(arm, axis)));
    return layer.origin + rotate(arm, qxLinear::Normal(axis), 2 * std::numbers::pi / layer.turns);
}

/// Where a vertex has to lie that is its own image.
Point onAxis(const Point& point, const SymmetryLayer& layer) {
    // The mirror drops the part along the axis, which leaves the point on the plane; a turn keeps
    // that part alone. About the x axis, (3, 1, 0) goes to (0, 1, 0) or to (3, 0, 0).
    const Vector axis = layer.axis / layer.axis.length();
    const Vector along = axis * (dot(point - layer.origin, axis));
    return layer.turns == 0 ? point - along : layer.origin + along;
}

/// Vertices that lie together have one place. Faces know each other by the places of their corners.
class Places {
 public:
    // Sized by the end of the vertex numbers and not by their count, as places are looked up by
    // number.
    Places(const SubdivControlCage& cage, double tolerance)
        : m_points({tolerance, tolerance, tolerance}, size_t(cage.vertexCount())),
          m_places(size_t(cage.vertexEnd()), -1) {
        cage.eachVertex([&](int32_t v) { m_places[size_t(v)] = find(cage.vertex(v)); });
    }
    size_t size() const { return m_points.size(); }
    // Adds a place where there is none near enough, so asking can make size() grow. findImages
    // relies on that.
    int32_t find(const Point& p) { return int32_t(m_points.findOrAdd({p[0], p[1], p[2]})); }
    int32_t of(int32_t vertex) const { return m_places[size_t(vertex)]; }

 private:
    qxGeom::NearPoints m_points;
    std::vector<int32_t> m_places;
};

/// From the corner with the lowest number on.
void turnToFirst(std::vector<int32_t>& places, std::vector<int32_t>& vertices) {
    // Faces with the same corners in the same order get the same key, wherever they start: 7 2 5
    // becomes 2 5 7. The vertices turn by as much and still match their places.
    const auto first = std::ranges::min_element(places) - places.begin();
    std::ranges::rotate(places, places.begin() + first);
    std::ranges::rotate(vertices, vertices.begin() + first);
}

/// Empty where some face has no image.
std::vector<int32_t> findImages(const SubdivControlCage& cage, const SymmetryLayer& layer, Places& places) {
    std::vector<int32_t> placeImages, images(size_t(cage.vertexEnd()), kNone);
    const size_t count = places.size();
    placeImages.assign(count, -1);
    cage.eachVertex([&](int32_t v) {
        int32_t& image = placeImages[size_t(places.of(v))];
        if (image < 0) image = places.find(imageOf(cage.vertex(v), layer));
    });
    // Places added on the way stay in `places`, but `find` gives up on an empty answer, so no
    // later layer meets them.
    if (places.size() > count) return {};  // somewhere nothing lay

    std::map<std::vector<int32_t>, std::vector<int32_t>> faces;
    cage.eachFace([&](int32_t f) {
        std::vector<int32_t> vertices = cage.corners(f), key;
        for (const int32_t v : vertices) key.push_back(places.of(v));
        turnToFirst(key, vertices);
        faces.emplace(std::move(key), std::move(vertices));
    });
    bool isWhole = true;
    cage.eachFace([&](int32_t f) {
        std::vector<int32_t> vertices = cage.corners(f), key;
        // A mirrored face runs the other way round. Reversed, its corners come in the order of the
        // face that it falls on.
        if (layer.turns == 0) std::ranges::reverse(vertices);
        for (const int32_t v : vertices) key.push_back(placeImages[size_t(places.of(v))]);
        turnToFirst(key, vertices);
        const auto found = faces.find(key);
        isWhole = isWhole && found != faces.end();
        // Vertices that share a place are told apart by their faces, and so the image is taken
        // from the matching face. All faces round a vertex have to agree on it, or the symmetry
        // fails.
        for (size_t i = 0; isWhole && i < vertices.size(); ++i) {
            int32_t& image = images[size_t(vertices[i])];
            isWhole = image == kNone || image == found->second[i];
            image = found->second[i];
        }
    });
    cage.eachVertex([&](int32_t v) {
        if (cage.anyFrom(v) == kNone) images[size_t(v)] = v;  // it belongs to no face, and goes alone
    });
    return isWhole ? images : std::vector<int32_t>();
}

}  // namespace

std::optional<CageSymmetry> CageSymmetry::find(const Cage& cage, std::span<const SymmetryLayer> layers,
                                               double tolerance) {
    CageSymmetry symmetry;
    // With no faces, an empty list of images would not mean failure any more.
    if (layers.empty() || cage.faceCount() == 0) return {};
    Places places(cage, tolerance);
    for (const SymmetryLayer& layer : layers) {
        const double length = layer.axis.length();
        // Written as a negation so that a length that is NaN is turned down, too. One turn would
        // be the full circle, which makes each point its own image.
        if (!(length > 0 && length < 1e300) || layer.turns < 0 || layer.turns == 1) return {};
        symmetry.m_steps.push_back({layer, findImages(cage, layer, places)});
        if (symmetry.m_steps.back().images.empty()) return {};
    }
    return symmetry;
}

/// The vertex itself, and all that have to be where it is.
std::vector<int32_t> CageSymmetry::allImages(int32_t vertex) const {
    // The list grows while it is walked, hence the index. Three turns give a vertex and up to two
    // more; a mirror through the same axis can double that.
    std::vector<int32_t> all = {vertex};
    for (size_t i = 0; i < all.size(); ++i)
        for (const Step& step : m_steps)
            if (const int32_t image = step.images[size_t(all[i])]; !std::ranges::count(all, image))
                all.push_back(image);
    return all;
}

void CageSymmetry::apply(Cage& cage, const Cage& before) const {
    // Gathered before anything is edited, since the loops below change the same cage.
    std::vector<int32_t> moved, creased;
    cage.eachDifference(
        before,
        [&](int32_t v) {
            if (!(cage.vertex(v) == before.vertex(v))) moved.push_back(v);
        },
        [&](int32_t e) {
            if (!(cage.edge(e) == before.edge(e))) creased.push_back(e);
        },
        [](int32_t) {});

    // Where all follow something, such as a rig, each side has moved a little.
    const auto wayOf = [&](int32_t v) { return distance(cage.vertex(v), before.vertex(v)); };
    // Another image has to have moved over 1% farther to take the lead, so rounding doesn't
    // decide: with ways of 1 and 1.005 the first one stays.
    constexpr double kClearly = 1.01;
    std::set<int32_t> done;
    for (const int32_t each : moved) {
        if (done.contains(each) || cage.anyFrom(each) == kNone) continue;
        int32_t first = each;
        for (const int32_t image : allImages(each))
            if (wayOf(image) > kClearly * wayOf(first)) first = image;
        // A vertex that is its own image goes back onto the plane or axis. This comes before its
        // images are placed, as they are worked out from it.
        for (const Step& step : m_steps)
            if (step.images[size_t(first)] == first)
                cage.editVertex(first) = onAxis(cage.vertex(first), step.layer);
        done.insert(first);
        // Each image is placed from one that is already right, and `done` keeps it from being
        // written twice. With 4 turns the fourth step leads back to the first vertex and stops.
        for (std::vector<int32_t> open = {first}; !open.empty();) {
            const int32_t v = open.back();
            open.pop_back();
            for (const Step& step : m_steps) {
                const int32_t image = step.images[size_t(v)];
                if (!done.insert(image).second) continue;
                cage.editVertex(image) = imageOf(cage.vertex(v), step.layer);
                open.push_back(image);
            }
        }
    }
    // From here on the numbers are those of half-edges.
    done.clear();
    for (const int32_t first : creased) {
        const float sharpness = cage.edge(first);
        for (std::vector<int32_t> open = {first}; !open.empty();) {
            const int32_t e = open.back(), from = cage.from(e), to = cage.to(e);
            open.pop_back();
            // Where several changed creases are each other's images, the first in the list has set
            // them all, and the others stop here.
            if (!done.insert(e).second) continue;
            cage.editEdge(e).sharpness = sharpness;
            if (cage.twin(e) != kNone) open.push_back(cage.twin(e));
            for (const Step& step : m_steps) {
                const int32_t a = step.images[size_t(from)], b = step.images[size_t(to)];
                // In a mirror the matching face runs the other way, so its half-edge goes from b
                // to a.
                const int32_t image = step.layer.turns == 0 ? cage.find(b, a) : cage.find(a, b);
                if (image != kNone) open.push_back(image);
            }
        }
    }
    done.clear();
    for (const int32_t first : creased)
        for (std::vector<int32_t> open = {first}; !open.empty();) {
            const int32_t e = open.back();
            open.pop_back();
            if (!done.insert(e).second) continue;
            for (const Step& step : m_steps) {
                // Shapes belong to where a half-edge starts, and left and right change places in a mirror.
                const int32_t image =
                    cage.find(step.images[size_t(cage.from(e))], step.images[size_t(cage.to(e))]);
                // An edge that is its own image is already in `done`, but has to get through for
                // the next step.
                if (image == kNone || (image != e && done.contains(image))) continue;
                qxDGD::CreaseShape shape = cage.edge(e).shape;
                // An edge that the mirror maps onto itself can keep only a `first` that equals its
                // own negative, which is 0. Elsewhere 0.3 becomes -0.3.
                if (step.layer.turns == 0) shape.first = image == e ? 0 : -shape.first;
                if (!(cage.edge(image).shape == shape)) cage.editEdge(image).shape = shape;
                open.push_back(image);
            }
        }
}

}  // namespace qxDGA
