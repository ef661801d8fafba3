#include "shapes/offsets/cut_faces.h"

#include "nurbs/rings.h"
#include "nurbs/surfaces/surfaces.h"
#include "shapes/faces.h"
#include "shapes/offsets/offset_pieces.h"

ZqOwnedFaces MS_faces_between_lines(const zq_face* faces, const std::vector<double> (&cuts)[2]) {
    zq_face* parts = nullptr;
    const auto add = [&](const zq_face* face) { zq_join_ring(parts, zq_face_copy(face)); };
    if (cuts[0].empty() && cuts[1].empty()) {
        zq_for_ring(faces, add);
        return ZqOwnedFaces(parts);
    }
    zq_face* const trims = faces->outer ? const_cast<zq_face*>(faces) : nullptr;
    for (SurfacePiece& piece : MS_cut_along_lines(*faces->surface, trims, cuts)) {
        if (!piece.faces) piece.faces.reset(zq_face_srf(piece.surface.get()));
        TR_setFaceSurface(piece.faces.get(), piece.surface.get());
        zq_for_ring(piece.faces.get(), add);
    }
    return ZqOwnedFaces(parts);
}
