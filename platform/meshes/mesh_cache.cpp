/*
 * Keeps analyses of meshes as items in the global cache, found by the address of the mesh's mark
 * together with the kind of analysis. A getter looks there first; on a miss it analyses the mesh,
 * inserts the answer and sets the mark. When a mesh changes, its mark calls back to remove what
 * went stale. An answer is held by shared pointer, so callers can go on using it after its item is
 * gone.
 */
#include "meshes/mesh_cache.h"

#include <functional>
#include <utility>

#include "base/cache.h"
#include "base/report.h"

namespace qxGeom {

namespace {

constexpr int kTraces = 1668;

struct Kind {
    const char* name;
    // An item of such a kind is kept on a change other than Rebuilt, so its analysis mustn't
    // depend on where the vertices lie.
    bool outlivesMoves;
};
constexpr Kind kAdjTris{"MeshAdjTris", true}, kAdjVertices{"MeshAdjVertices", true}, kOctree{"Octree", false},
    kLongestEdge{"MeshLongestEdge", false}, kBoundaries{"MeshBoundaries", true},
    kCharacteristics{"MeshCharacteristics", false}, kPlaces{"MeshPlaces", false};
// `forget` goes through this list: the items of a kind left out here would stay after their mesh
// has changed.
constexpr const Kind* kKinds[] = {&kAdjTris,    &kAdjVertices,     &kOctree, &kLongestEdge,
                                  &kBoundaries, &kCharacteristics, &kPlaces};

struct Item final : qxUtil::CacheItem {
    Item(qxUtil::CacheGroupBase& group, const CacheMark& mesh, const Kind& kind)
        : CacheItem(group), mesh(&mesh), kind(&kind) {}
    size_t byteSize() const override { return sizeof *this + analysisSize; }

    const CacheMark* mesh;
    const Kind* kind;
    // Its type is gone here and `get` casts it back unchecked, so a kind must be asked for with
    // one and the same type everywhere.
    std::shared_ptr<const void> analysis;
    size_t analysisSize = 0;
};

size_t sizeOf(double) {
    return sizeof(double);
}
size_t sizeOf(const MeshCharacteristics& characteristics) {
    return sizeof characteristics;
}
template <class Analysis>
size_t sizeOf(const Analysis& analysis) {
    return analysis.sizeInBytes();
}
size_t sizeOf(const MeshAdjTris& neighbours) {
    return neighbours.size() * sizeof neighbours[0];
}
size_t sizeOf(const MeshBoundaries& boundaries) {
    size_t size = 0;
    for (const auto& ring : boundaries) size += sizeof ring + ring.size() * sizeof ring[0];
    return size;
}

/// Meshes of static objects may end after the cache.
bool isThere = false;

}  // namespace

class MeshCache::Group final : public qxUtil::CacheGroup<Item> {
 public:
    template <class Analysis>
    std::shared_ptr<const Analysis> get(const CompactMesh& mesh, const Kind& kind,
                                        Analysis (*analyse)(const CompactMesh&) = construct<Analysis>) {
        if (const Item* found = find(mesh.cacheMark, kind)) {
            rptDebug(kTraces, "MeshCache: referencing item %s(%p)\n", kind.name, (const void*)found->mesh);
            return std::static_pointer_cast<const Analysis>(found->analysis);
        }
        auto analysis = std::make_shared<const Analysis>(analyse(mesh));
        auto item = std::make_unique<Item>(*this, mesh.cacheMark, kind);
        item->analysis = analysis;
        item->analysisSize = sizeOf(*analysis);
        trace("inserting", *item);
        qxUtil::getGlobalCache().insert(std::move(item));
        mesh.cacheMark.set();
        return analysis;
    }

    void forget(const CacheMark& mesh, MeshChange change) {
        for (const Kind* kind : kKinds)
            if (change == MeshChange::Rebuilt || !kind->outlivesMoves)
                if (Item* item = find(mesh, *kind)) qxUtil::getGlobalCache().remove(item);
    }

 private:
    // Serves analyses whose constructor does the work. Nothing in such a call to `get` tells the
    // type, so the getters have to name it.
    template <class Analysis>
    static Analysis construct(const CompactMesh& mesh) {
        return Analysis(mesh);
    }
    // The item built here is a mere key: its analysis stays empty, as `itemOrder` looks at mark
    // and kind alone.
    Item* find(const CacheMark& mesh, const Kind& kind) {
        return static_cast<Item*>(qxUtil::getGlobalCache().find(Item(*this, mesh, kind)));
    }
    static void trace(const char* doing, const Item& item) {
        rptDebug(kTraces, "MeshCache: %s item %s(%p) (cache size: %zu)\n", doing, item.kind->name,
                 (const void*)item.mesh, qxUtil::getGlobalCache().size());
    }
    void itemDeleted(const Item& item) override { trace("deleting", item); }
    bool itemOrder(const Item& a, const Item& b) const override {
        // `std::less` orders pointers to unrelated objects too, for which a bare `<` promises
        // nothing.
        if (a.mesh != b.mesh) return std::less<>()(a.mesh, b.mesh);
        return std::less<>()(a.kind, b.kind);
    }
};

MeshCache::MeshCache() : m_group(std::make_unique<Group>()) {
    isThere = true;
}
MeshCache::~MeshCache() {
    isThere = false;
}

MeshCache& MeshCache::instance() {
    static MeshCache cache;
    return cache;
}

std::shared_ptr<const MeshAdjTris> MeshCache::getAdjTris(const CompactMesh& mesh) {
    return m_group->get(mesh, kAdjTris, meshAdjTris);
}
std::shared_ptr<const MeshBoundaries> MeshCache::getBoundaries(const CompactMesh& mesh) {
    return m_group->get(mesh, kBoundaries, meshBoundaries);
}
std::shared_ptr<const MeshAdjVertices> MeshCache::getAdjVertices(const CompactMesh& mesh) {
    return m_group->get<MeshAdjVertices>(mesh, kAdjVertices);
}
std::shared_ptr<const qx::BoxTree> MeshCache::getOctree(const CompactMesh& mesh) {
    return m_group->get(mesh, kOctree, meshOctree);
}
std::shared_ptr<const MeshPlaces> MeshCache::getPlaces(const CompactMesh& mesh) {
    return m_group->get<MeshPlaces>(mesh, kPlaces);
}
std::shared_ptr<const MeshCharacteristics> MeshCache::getCharacteristics(const CompactMesh& mesh) {
    return m_group->get<MeshCharacteristics>(mesh, kCharacteristics);
}
double MeshCache::longestEdge(const CompactMesh& mesh) {
    // The number is copied out before the temporary pointer lets go of it.
    return *m_group->get(mesh, kLongestEdge, meshLongestEdge);
}

void CacheMark::forget(MeshChange change) {
    if (change == MeshChange::Rebuilt) m_isSet = false;
    // The check also keeps a change from creating the cache where nothing has been asked for yet.
    if (isThere) MeshCache::instance().m_group->forget(*this, change);
}

}  // namespace qxGeom
