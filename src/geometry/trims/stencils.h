// What is left of faces where a stencil, other faces on the same surface, is laid onto them.
#pragma once
#include <memory>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "nurbs/faces/faces.h"

struct Trim_info;
struct TrimStage;

/// What both have in common. Null where that is nothing: the faces stay as they are.
ZqOwnedFaces leftBy(const zq_face* faces, zq_face* stencil, double gap);

/// Of what users have kept of a result, whose command cuts holes now.
struct KeptPlaces {
    using Places = std::vector<std::pair<double, double>>;
    Places below, others;  ///< one in each part that lies below holes, and that doesn't
};
/// Nothing where there is nothing below holes.
std::optional<KeptPlaces> MO_kept_places(std::span<const std::shared_ptr<const TrimStage>> stages);
/// The same as `leftBy`, but parts below holes stay, and so do those without a place that lie in holes for the most part. Null where
/// all stays.
ZqOwnedFaces leftBesideHoles(const zq_face* faces, zq_face* stencil, double gap, const KeptPlaces& places);

/// What users have kept of a result, as it is shown, and what its command left of the surface before, and leaves now: each region comes to
/// know what becomes of it where holes take most of it. True where some was found to lie below new ones. Where nobody knows which ones are
/// new, both are the same.
bool MO_learn_holes_above(Trim_info& trims, const zq_face* shown, zq_face* before, zq_face* made, double gap);
