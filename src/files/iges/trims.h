// Trimmed faces as entities: their surface, the curves of their edges, and what these bound.
#pragma once
#include "files/iges/surfaces.h"

namespace iges {

/// The faces of one surface, copied, prepared and placed. Their edges run within the surface's domain and have curves in space
/// but at poles.
class PlacedFaces {
 public:
    /// A single face, or all of its ring.
    PlacedFaces(const zq_face& face, bool withRing, const Placement& placement, const Options& options);
    /// False when an edge has no curve.
    explicit operator bool() const { return m_isWhole; }
    const zq_surface& surface() const { return *m_faces->first->surface; }
    const zq_face* first() const { return m_faces->first; }

 private:
    ZqOwned<zq_shell> m_faces;
    bool m_isWhole = true;
};

/// The surface once, and each of its faces as a main entity.
void addFaces(EntityList& list, const PlacedFaces& faces, const Options& options);

/// How many patches of its surface the edges of a face pass through.
int countTrimmedPatches(const zq_face& face);

}  // namespace iges
