// A cache for things that are costly to make, with one limit for the whole process. Groups say how their
// items are told apart; the items used least recently go first. It belongs to the thread that edits the
// model.
#pragma once
#include <cstddef>
#include <list>
#include <memory>
#include <set>

namespace qxUtil {

class CacheGroupBase;
class GlobalCache;

class CacheItem {
 public:
    explicit CacheItem(CacheGroupBase& group) : m_group(group) {}
    CacheItem(const CacheItem&) = delete;
    CacheItem& operator=(const CacheItem&) = delete;
    virtual ~CacheItem() = default;

    virtual size_t byteSize() const = 0;

 private:
    friend class GlobalCache;
    CacheGroupBase& m_group;
    std::list<std::unique_ptr<CacheItem>>::iterator m_place;
    size_t m_countedBytes = 0;
};

/// Items of one kind of owner. They leave the cache with their group.
class CacheGroupBase {
 public:
    explicit CacheGroupBase(GlobalCache& cache);
    CacheGroupBase(const CacheGroupBase&) = delete;
    CacheGroupBase& operator=(const CacheGroupBase&) = delete;
    virtual ~CacheGroupBase();

 protected:
    /// The item has left the cache and is about to be deleted. Not called for those that go with the group.
    virtual void deletingItem(const CacheItem& item) = 0;
    /// A strict order. Items of which neither comes first are the same one.
    virtual bool comesFirst(const CacheItem& a, const CacheItem& b) const = 0;

 private:
    friend class GlobalCache;
    struct Order {
        const CacheGroupBase* group;
        bool operator()(const CacheItem* a, const CacheItem* b) const { return group->comesFirst(*a, *b); }
    };

    GlobalCache& m_cache;
    std::set<CacheItem*, Order> m_items{Order{this}};
};

class GlobalCache {
 public:
    explicit GlobalCache(size_t limit) : m_limit(limit) {}
    GlobalCache(const GlobalCache&) = delete;
    GlobalCache& operator=(const GlobalCache&) = delete;

    /// Bytes held at present. An item is measured when it is inserted and whenever it is found.
    size_t size() const { return m_size; }
    size_t limit() const { return m_limit; }
    void setLimit(size_t bytes);

    /// The item equal to the probe, now the most recently used; null when there is none.
    CacheItem* find(const CacheItem& probe);
    /// Takes the place of an equal item. The newest item stays, however large it is.
    void insert(std::unique_ptr<CacheItem> item);
    void remove(CacheItem* item);

 private:
    friend class CacheGroupBase;
    void measure(CacheItem& item);
    std::unique_ptr<CacheItem> takeOut(CacheItem& item);
    void makeRoom();
    void dropGroup(CacheGroupBase& group);

    /// The most recently used first.
    std::list<std::unique_ptr<CacheItem>> m_items;
    size_t m_size = 0;
    size_t m_limit;
};

GlobalCache& getGlobalCache();

/// A group whose items are all of the type Item.
template <class Item>
class CacheGroup : public CacheGroupBase {
 public:
    explicit CacheGroup(GlobalCache& cache = getGlobalCache()) : CacheGroupBase(cache) {}

 protected:
    virtual void itemDeleted(const Item& item) {}
    virtual bool itemOrder(const Item& a, const Item& b) const = 0;

 private:
    void deletingItem(const CacheItem& item) final { itemDeleted(static_cast<const Item&>(item)); }
    bool comesFirst(const CacheItem& a, const CacheItem& b) const final {
        return itemOrder(static_cast<const Item&>(a), static_cast<const Item&>(b));
    }
};

}  // namespace qxUtil
