// Making subdivision bodies from arrays and reading their cages, for both classes that do so.
#pragma once
#include <algorithm>
#include <cstdint>
#include <span>
#include <vector>

#include "bodies/subdiv.h"
#include "vorel/VoStatusCode.h"

namespace api {

struct SubdivInput {
    size_t vertexCount;
    const double* vertices;
    std::vector<std::vector<int32_t>> faces;
    struct Crease {
        int face, edge;
        double sharpness;
    };
    std::vector<Crease> creases;
};

/// False for arrays without anything in them.
template <class Face, class Crease>
bool readInput(SubdivInput& input, size_t vertexCount, const double* vertices, size_t faceCount,
               const Face* faces, size_t creaseCount, const Crease* creases) {
    if (!vertices || !faces || faceCount < 1 || vertexCount < 3) return false;
    input.vertexCount = vertexCount;
    input.vertices = vertices;
    for (const Face& face : std::span(faces, faceCount)) {
        if (face.numberOfVertices < 3 || !face.vertices) return false;
        input.faces.emplace_back(face.vertices, face.vertices + face.numberOfVertices);
    }
    if (creases)
        for (const Crease& crease : std::span(creases, creaseCount))
            input.creases.push_back({crease.face, crease.edge, crease.sharpness});
    return true;
}

/// At the top level; null, with nothing made, for what is no surface. Several parts are one body as well, if they may be.
qxDMD::Subdiv* newSubdiv(const SubdivInput& input, bool mayHaveParts);
/// Faces come apart along edges that more than two share, or two in the same direction. False where they touch in a vertex alone.
bool separateFaces(SubdivInput& input, std::vector<double>& vertices);

// Parts of a cage count as they come, without the gaps that edits leave. Where its vertices are read through a matrix that mirrors them,
// faces run the other way round, from the same corner.

template <class Face>
void readFaces(const qxDMD::Subdiv::Cage& cage, bool isMirrored, Face* faces) {
    std::vector<int> places(size_t(cage.vertexEnd()));
    int count = 0;
    cage.eachVertex([&](int32_t v) { places[v] = count++; });
    cage.eachFace([&](int32_t f) {
        std::vector<int32_t> corners = cage.corners(f);
        if (isMirrored) std::reverse(corners.begin() + 1, corners.end());
        faces->numberOfVertices = int(corners.size());
        faces->vertices = new int[corners.size()];
        for (size_t i = 0; i < corners.size(); ++i) faces->vertices[i] = places[corners[i]];
        ++faces;
    });
}
/// Calls visit(face, side, sharpness) for the creased sides between two faces.
template <class Visit>
void eachCrease(const qxDMD::Subdiv::Cage& cage, bool isMirrored, Visit visit) {
    int face = 0;
    cage.eachFace([&](int32_t f) {
        const int step = isMirrored ? -1 : 1;
        int side = isMirrored ? int(cage.corners(f).size()) - 1 : 0;
        cage.eachSide(f, [&](int32_t e) {
            if (cage.edge(e) > 0 && cage.twin(e) != qxGeom::kNone)
                visit(face, side, double(cage.edge(e)) * 0.1);
            side += step;
        });
        ++face;
    });
}
int countCreases(const qxDMD::Subdiv* body);
void readVertices(const qxDMD::Subdiv::Cage& cage, const qxLinear::AffineMatrix& place, double* vertices);

}  // namespace api
