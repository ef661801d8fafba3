/*
 * Raises some vertices of a cage to 1 while the others stay at 0, and reads the weights off as
 * heights of the limit surface, which is linear in its vertices. layersOf gathers vertices whose
 * influence shares no face, so a height on a face has one possible source. limitWeights tries
 * three layers with each call of limitSurfaces, one per coordinate, so the work grows with the
 * layers and not with the vertices.
 */
#include "modelling/limit_weights.h"

#include <algorithm>
#include <cmath>

#include "modelling/limit_surface.h"

namespace qxDGA {

using qxDGD::SubdivControlCage;
using qxGeom::kNone;

namespace {

/// Vertices that no face hears of together: one surface tells the weights of all of them.
struct Layer {
    std::vector<int32_t> vertices;
    std::vector<int32_t> heardBy;  ///< by faces: which of the vertices
};

std::vector<Layer> layersOf(const SubdivControlCage& cage) {
    std::vector<Layer> layers;
    cage.eachVertex([&](int32_t v) {
        std::vector<int32_t> around;
        cage.eachFrom(v, [&](int32_t e) { around.push_back(cage.faceOf(e)); });
        const std::vector<int32_t> faces = facesThatFollow(cage, around);
        const auto isFree = [&](const Layer& layer) {
            return std::ranges::all_of(faces, [&](int32_t f) { return layer.heardBy[f] == kNone; });
        };
        // First fit: a vertex joins the first layer where the faces it reaches are all free. If
        // layers 0 and 1 are both taken on one of them, it opens layer 2.
        auto layer = std::ranges::find_if(layers, isFree);
        if (layer == layers.end())
            layer = layers.insert(layer, {{}, std::vector<int32_t>(size_t(cage.faceEnd()), kNone)});
        layer->vertices.push_back(v);
        for (const int32_t f : faces) layer->heardBy[f] = v;
    });
    return layers;
}

}  // namespace

std::vector<std::vector<VertexWeight>> limitWeights(const SubdivControlCage& cage,
                                                    std::span<const LimitPlace> places) {
    std::vector<int32_t> faces;
    for (const LimitPlace& place : places) faces.push_back(place.face);
    std::ranges::sort(faces);
    faces.erase(std::ranges::unique(faces).begin(), faces.end());

    SubdivControlCage flat = cage;
    cage.eachVertex([&](int32_t v) { flat.editVertex(v) = {}; });
    std::vector<std::vector<VertexWeight>> weights(places.size());
    const std::vector<Layer> layers = layersOf(cage);
    constexpr size_t kAtOnce = 3;  // one in each coordinate
    for (size_t from = 0; from < layers.size(); from += kAtOnce) {
        const size_t count = std::min(kAtOnce, layers.size() - from);
        SubdivControlCage raised = flat;
        for (size_t k = 0; k < count; ++k)
            for (const int32_t v : layers[from + k].vertices) raised.editVertex(v)[int(k)] = 1;
        const std::vector<qxZQ::zqCompactSurface> surfaces = limitSurfaces(raised, faces);
        if (surfaces.empty()) return {};
        for (size_t i = 0; i < places.size(); ++i) {
            // Faces are sorted without duplicates, and one with four corners has one spline, so
            // this position is also the spline's number: for places on faces 7, 3 and 7, face 7
            // has spline 1.
            const auto at = std::ranges::lower_bound(faces, places[i].face) - faces.begin();
            double heights[3];
            surfaces[size_t(at)].eval(places[i].u, places[i].v, 0, heights);
            for (size_t k = 0; k < count; ++k)
                if (std::abs(heights[k]) > 1e-14)
                    weights[i].push_back({layers[from + k].heardBy[places[i].face], heights[k]});
        }
    }
    return weights;
}

}  // namespace qxDGA
