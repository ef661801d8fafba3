// Closest points on several surfaces, asked for again and again: what makes the search quick is built once for each.
#pragma once
#include <memory>
#include <unordered_map>

#include "nurbs/closest/closest.h"

/// For one operation, on one thread. A surface that is edited or freed between two questions does no harm: what is kept of it
/// has its own copy of the numbers, and goes when these aren't the surface's any more.
class MS_SearchCache {
 public:
    MS_SearchCache();
    ~MS_SearchCache();
    MS_SearchCache(const MS_SearchCache&) = delete;
    MS_SearchCache& operator=(const MS_SearchCache&) = delete;

    /// The search on the surface as it is. Good until the next call; ask once for many points.
    const nurbs::SurfaceSearch& search(const zq_surface* surface);
    void clear();

 private:
    struct Entry;
    std::unordered_map<const zq_surface*, std::unique_ptr<Entry>> m_entries;
};
