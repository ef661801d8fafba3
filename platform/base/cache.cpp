#include "base/cache.h"

namespace qxUtil {

namespace {

/// Room for the search structures of some tens of millions of triangles.
constexpr size_t kDefaultLimit = size_t(2) << 30;

}  // namespace

GlobalCache& getGlobalCache() {
    static GlobalCache cache(kDefaultLimit);
    return cache;
}

CacheGroupBase::CacheGroupBase(GlobalCache& cache) : m_cache(cache) {}

CacheGroupBase::~CacheGroupBase() {
    m_cache.dropGroup(*this);
}

void GlobalCache::setLimit(size_t bytes) {
    m_limit = bytes;
    makeRoom();
}

void GlobalCache::measure(CacheItem& item) {
    m_size -= item.m_countedBytes;
    item.m_countedBytes = item.byteSize();
    m_size += item.m_countedBytes;
}

CacheItem* GlobalCache::find(const CacheItem& probe) {
    const auto& items = probe.m_group.m_items;
    // The set only compares the probe; it never keeps or changes it.
    const auto found = items.find(const_cast<CacheItem*>(&probe));
    if (found == items.end()) return nullptr;
    CacheItem& item = **found;
    m_items.splice(m_items.begin(), m_items, item.m_place);
    measure(item);
    return &item;
}

void GlobalCache::insert(std::unique_ptr<CacheItem> item) {
    if (CacheItem* former = find(*item)) remove(former);
    CacheItem& added = *item;
    m_items.push_front(std::move(item));
    added.m_place = m_items.begin();
    added.m_group.m_items.insert(&added);
    measure(added);
    makeRoom();
}

std::unique_ptr<CacheItem> GlobalCache::takeOut(CacheItem& item) {
    std::unique_ptr<CacheItem> taken = std::move(*item.m_place);
    m_items.erase(item.m_place);
    m_size -= item.m_countedBytes;
    return taken;
}

void GlobalCache::remove(CacheItem* item) {
    if (!item) return;
    CacheGroupBase& group = item->m_group;
    group.m_items.erase(item);
    const std::unique_ptr<CacheItem> taken = takeOut(*item);
    group.deletingItem(*taken);
}

void GlobalCache::makeRoom() {
    while (m_size > m_limit && m_items.size() > 1) remove(m_items.back().get());
}

void GlobalCache::dropGroup(CacheGroupBase& group) {
    // The group's own order is gone by now, so nothing here may compare items.
    const auto items = std::move(group.m_items);
    for (CacheItem* item : items) takeOut(*item);
}

}  // namespace qxUtil
