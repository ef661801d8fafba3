// A map and a set that are walked in the order in which their keys came. Whoever walks what is keyed by pointers takes these:
// the standard ones go by addresses, which are others in each run.
#pragma once
#include <cstddef>
#include <list>
#include <map>
#include <tuple>
#include <utility>

/// Entries stay where they are until they are erased.
template <class Key, class Value>
class MapInOrder {
    using Entries = std::list<std::pair<const Key, Value>>;

 public:
    using value_type = typename Entries::value_type;
    using iterator = typename Entries::iterator;
    using const_iterator = typename Entries::const_iterator;

    MapInOrder() = default;
    MapInOrder(const MapInOrder& other) {
        for (const auto& [key, value] : other) try_emplace(key, value);
    }
    MapInOrder(MapInOrder&& other) noexcept { swap(other); }
    MapInOrder& operator=(MapInOrder other) noexcept {
        swap(other);
        return *this;
    }
    void swap(MapInOrder& other) noexcept {
        m_entries.swap(other.m_entries);
        m_places.swap(other.m_places);
    }

    iterator begin() { return m_entries.begin(); }
    iterator end() { return m_entries.end(); }
    const_iterator begin() const { return m_entries.begin(); }
    const_iterator end() const { return m_entries.end(); }
    size_t size() const { return m_places.size(); }
    bool empty() const { return m_places.empty(); }

    bool contains(const Key& key) const { return m_places.contains(key); }
    iterator find(const Key& key) {
        const auto place = m_places.find(key);
        return place == m_places.end() ? end() : place->second;
    }
    const_iterator find(const Key& key) const {
        const auto place = m_places.find(key);
        return place == m_places.end() ? end() : const_iterator(place->second);
    }
    Value& operator[](const Key& key) { return try_emplace(key).first->second; }

    /// Who is there stays as it is.
    template <class... Values>
    std::pair<iterator, bool> try_emplace(const Key& key, Values&&... values) {
        const auto [place, isNew] = m_places.try_emplace(key);
        if (isNew)
            place->second =
                m_entries.emplace(m_entries.end(), std::piecewise_construct, std::forward_as_tuple(key),
                                  std::forward_as_tuple(std::forward<Values>(values)...));
        return {place->second, isNew};
    }
    void erase(Key key) {
        if (const auto place = m_places.find(key); place != m_places.end()) {
            m_entries.erase(place->second);
            m_places.erase(place);
        }
    }

 private:
    Entries m_entries;
    std::map<Key, iterator> m_places;
};

template <class Key>
class SetInOrder {
    using Keys = std::list<Key>;

 public:
    using value_type = Key;
    using const_iterator = typename Keys::const_iterator;

    SetInOrder() = default;
    SetInOrder(const SetInOrder& other) {
        for (const Key& key : other) insert(key);
    }
    SetInOrder(SetInOrder&& other) noexcept { swap(other); }
    SetInOrder& operator=(SetInOrder other) noexcept {
        swap(other);
        return *this;
    }
    void swap(SetInOrder& other) noexcept {
        m_keys.swap(other.m_keys);
        m_places.swap(other.m_places);
    }

    /// Whether it is new.
    bool insert(const Key& key) {
        const auto [place, isNew] = m_places.try_emplace(key);
        if (isNew) place->second = m_keys.insert(m_keys.end(), key);
        return isNew;
    }
    void erase(Key key) {
        if (const auto place = m_places.find(key); place != m_places.end()) {
            m_keys.erase(place->second);
            m_places.erase(place);
        }
    }
    bool contains(const Key& key) const { return m_places.contains(key); }
    const_iterator begin() const { return m_keys.begin(); }
    const_iterator end() const { return m_keys.end(); }
    size_t size() const { return m_places.size(); }
    bool empty() const { return m_places.empty(); }

 private:
    Keys m_keys;
    std::map<Key, const_iterator> m_places;
};
