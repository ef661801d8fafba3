// A map and a set that are walked in the order in which their keys came. Whoever walks what is keyed by pointers takes these:
// the standard ones go by addresses, which are others in each run.
#pragma once
#include <cstddef>
#include <list>
#include <map>
#include <tuple>
#include <type_traits>
#include <utility>

/// What both have in common. Entries stay where they are until they are erased.
template <class Key, class Entry>
class EntriesInOrder {
    using Entries = std::list<Entry>;

 public:
    using value_type = Entry;
    using const_iterator = typename Entries::const_iterator;

    EntriesInOrder() = default;
    EntriesInOrder(const EntriesInOrder& other) {
        for (const Entry& entry : other) add(keyOf(entry), entry);
    }
    EntriesInOrder(EntriesInOrder&& other) noexcept { swap(other); }
    EntriesInOrder& operator=(EntriesInOrder other) noexcept {
        swap(other);
        return *this;
    }
    void swap(EntriesInOrder& other) noexcept {
        m_entries.swap(other.m_entries);
        m_places.swap(other.m_places);
    }

    const_iterator begin() const { return m_entries.begin(); }
    const_iterator end() const { return m_entries.end(); }
    size_t size() const { return m_places.size(); }
    bool empty() const { return m_places.empty(); }
    bool contains(const Key& key) const { return m_places.contains(key); }
    const_iterator find(const Key& key) const {
        const auto place = m_places.find(key);
        return place == m_places.end() ? end() : const_iterator(place->second);
    }

    void erase(Key key) {
        if (const auto place = m_places.find(key); place != m_places.end()) {
            m_entries.erase(place->second);
            m_places.erase(place);
        }
    }
    void clear() { m_places.clear(), m_entries.clear(); }

 protected:
    using Place = typename Entries::iterator;

    /// Who is there stays as it is.
    template <class... Parts>
    std::pair<Place, bool> add(const Key& key, Parts&&... parts) {
        const auto [place, isNew] = m_places.try_emplace(key);
        if (isNew) place->second = m_entries.emplace(m_entries.end(), std::forward<Parts>(parts)...);
        return {place->second, isNew};
    }

    Entries m_entries;
    std::map<Key, Place> m_places;

 private:
    static const Key& keyOf(const Entry& entry) {
        if constexpr (std::is_same_v<Entry, Key>)
            return entry;
        else
            return entry.first;
    }
};

template <class Key, class Value>
class MapInOrder : public EntriesInOrder<Key, std::pair<const Key, Value>> {
 public:
    using iterator = typename MapInOrder::Place;
    using MapInOrder::EntriesInOrder::begin, MapInOrder::EntriesInOrder::end,
        MapInOrder::EntriesInOrder::find;

    iterator begin() { return this->m_entries.begin(); }
    iterator end() { return this->m_entries.end(); }
    iterator find(const Key& key) {
        const auto place = this->m_places.find(key);
        return place == this->m_places.end() ? end() : place->second;
    }
    Value& operator[](const Key& key) { return try_emplace(key).first->second; }

    /// Who is there stays as it is.
    template <class... Values>
    std::pair<iterator, bool> try_emplace(const Key& key, Values&&... values) {
        return this->add(key, std::piecewise_construct, std::forward_as_tuple(key),
                         std::forward_as_tuple(std::forward<Values>(values)...));
    }
};

template <class Key>
class SetInOrder : public EntriesInOrder<Key, Key> {
 public:
    /// Whether it is new.
    bool insert(const Key& key) { return this->add(key, key).second; }
};
