#include "api/surfaces/subdiv_reading.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "api/scene/graph.h"
#include "base/groups.h"
#include "base/linear/matrix.h"
#include "bodies/subdiv_edits.h"

namespace api {

using qxDMD::Subdiv;
using qxGeom::kNone;

namespace {

/// The cage has its sharpness in single precision, up to 10 for full creases.
bool addCreases(Subdiv::Cage& cage, const std::vector<SubdivInput::Crease>& creases) {
    for (const SubdivInput::Crease& crease : creases) {
        if (!cage.hasFace(crease.face)) return false;
        if (!(crease.sharpness > 0) || crease.edge < 0 || crease.edge >= cage.sideCount(crease.face))
            continue;
        int32_t e = cage.firstEdge(crease.face);
        for (int i = 0; i < crease.edge; ++i) e = cage.next(e);
        // Who reads creases gets each edge once for both of its faces, and may have changed one of them.
        const float sharpness = std::max<float>(cage.edge(e), float(std::min(crease.sharpness, 1e6) * 10));
        cage.editEdge(e) = sharpness;
        if (cage.twin(e) != kNone) cage.editEdge(cage.twin(e)) = sharpness;
    }
    return true;
}

}  // namespace

Subdiv* newSubdiv(const SubdivInput& input, bool mayHaveParts) {
    Subdiv::Cage cage;
    for (size_t i = 0; i < input.vertexCount; ++i) {
        const double* at = input.vertices + 3 * i;
        if (!std::all_of(at, at + 3, [](double x) { return std::isfinite(x); })) return nullptr;
        cage.addVertex(qxLinear::Point(at));
    }
    for (const auto& face : input.faces)
        if (cage.addFace(face) == kNone) return nullptr;
    for (int32_t v = 0; v < cage.vertexEnd(); ++v)
        if (cage.fans(v).size() > 1) return nullptr;
    if (!mayHaveParts && cage.parts().size() > 1) return nullptr;
    if (!addCreases(cage, input.creases)) return nullptr;
    qxDMD::tidyCage(cage);
    Subdiv* body = qxDMD::createSubdiv(cage);
    return body && showNew(body->dagNode()) ? body : nullptr;
}

bool separateFaces(SubdivInput& input, std::vector<double>& vertices) {
    // Every corner stands for itself at first. Edges that two faces share as they should join theirs.
    std::vector<size_t> first(1, 0);
    for (const auto& face : input.faces) first.push_back(first.back() + face.size());
    qx::Groups<size_t> corners(first.back());
    struct Side {
        size_t from, to;  ///< corners
        bool isAscending;
    };
    std::map<std::pair<int32_t, int32_t>, std::vector<Side>> edges;
    for (size_t f = 0; f < input.faces.size(); ++f) {
        const auto& face = input.faces[f];
        for (size_t i = 0; i < face.size(); ++i) {
            const int32_t a = face[i], b = face[(i + 1) % face.size()];
            if (a < 0 || size_t(a) >= input.vertexCount || a == b) return false;
            edges[std::minmax(a, b)].push_back({first[f] + i, first[f] + (i + 1) % face.size(), a < b});
        }
    }
    std::vector<char> comesApart(input.vertexCount, 0);
    for (const auto& [ends, sides] : edges) {
        if (sides.size() == 1) continue;
        if (sides.size() == 2 && sides[0].isAscending != sides[1].isAscending) {
            corners.join(sides[0].from, sides[1].to);
            corners.join(sides[0].to, sides[1].from);
        } else {
            comesApart[ends.first] = comesApart[ends.second] = 1;
        }
    }

    vertices.assign(input.vertices, input.vertices + 3 * input.vertexCount);
    std::map<size_t, int32_t> numbers;
    std::vector<char> isTaken(input.vertexCount, 0);
    for (size_t f = 0; f < input.faces.size(); ++f)
        for (size_t i = 0; i < input.faces[f].size(); ++i) {
            int32_t& v = input.faces[f][i];
            const auto [at, isNew] = numbers.try_emplace(corners.of(first[f] + i), v);
            if (isNew && isTaken[v]) {
                if (!comesApart[v]) return false;
                at->second = int32_t(vertices.size() / 3);
                vertices.insert(vertices.end(), input.vertices + 3 * size_t(v),
                                input.vertices + 3 * size_t(v) + 3);
            }
            isTaken[v] = 1;
            v = at->second;
        }
    input.vertexCount = vertices.size() / 3;
    input.vertices = vertices.data();
    return true;
}

int countCreases(const Subdiv* body) {
    if (!body) return 1;
    int count = 0;
    eachCrease(body->getControlCage(), false, [&](int, int, double) { ++count; });
    return count;
}

void readVertices(const Subdiv::Cage& cage, const qxLinear::AffineMatrix& place, double* vertices) {
    cage.eachVertex([&](int32_t v) {
        const qxLinear::Point point = cage.vertex(v) * place;
        vertices = std::copy_n(point.data(), 3, vertices);
    });
}

}  // namespace api
