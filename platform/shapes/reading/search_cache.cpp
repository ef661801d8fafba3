/*
 * Keeps one closest-point search for each surface address, beside a copy of the surface that it
 * was built on. Each question compares this copy with the surface as it is now and builds both
 * anew if they differ, so a reused address can't bring up an old search.
 */
#include "shapes/reading/search_cache.h"

#include "nurbs/build.h"

struct MS_SearchCache::Entry {
    explicit Entry(const zq_surface* original) : surface(zq_copy(original)), search(surface.get()) {}

    bool isOf(const zq_surface& other) const {
        const auto same = [](const zq_surface::Direction& a, const zq_surface::Direction& b) {
            return a.degree == b.degree && a.spans == b.spans && a.form == b.form && a.knots == b.knots;
        };
        return surface && surface->dim == other.dim && surface->rational == other.rational &&
               same(surface->u, other.u) && same(surface->v, other.v) && surface->cvs == other.cvs;
    }

    // Has to stand before `search`, which is constructed from this copy.
    const ZqOwned<zq_surface> surface;
    const nurbs::SurfaceSearch search;
};

MS_SearchCache::MS_SearchCache() = default;
MS_SearchCache::~MS_SearchCache() = default;

void MS_SearchCache::clear() {
    m_entries.clear();
}

const nurbs::SurfaceSearch& MS_SearchCache::search(const zq_surface* surface) {
    std::unique_ptr<Entry>& entry = m_entries[surface];
    if (!entry || (surface && !entry->isOf(*surface))) entry = std::make_unique<Entry>(surface);
    return entry->search;
}
