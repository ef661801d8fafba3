/*
 * Keeps the images in one of two forms and changes between them on demand: a plain vector, or a
 * linked list with a hash map from object to list node. Access by object goes through index(),
 * access to the whole through list(). Each moves the strings over and empties the other form, so
 * pointers into one form don't outlast a change to the other.
 */
#include "shading/textures/object_images.h"

#include <iterator>

AR_ObjectImages& AR_ObjectImages::operator=(const AR_ObjectImages& other) {
    if (this != &other) list() = other.list();
    return *this;
}

std::vector<AR_ObjectImage>& AR_ObjectImages::list() const {
    if (!m_images.empty()) {
        m_list.assign(std::move_iterator(m_images.begin()), std::move_iterator(m_images.end()));
        m_images.clear();
        m_places.clear();
    }
    return m_list;
}

/// Of several images for one object the first counts.
void AR_ObjectImages::index() const {
    // A later duplicate isn't moved, and goes with the clear below.
    for (AR_ObjectImage& each : m_list)
        if (const auto [place, isNew] = m_places.try_emplace(each.object); isNew)
            place->second = m_images.insert(m_images.end(), std::move(each));
    m_list.clear();
}

AR_ObjectImage* AR_ObjectImages::first() const {
    index();
    return m_images.empty() ? nullptr : &m_images.front();
}

AR_ObjectImage* AR_ObjectImages::find(const std::string& object) const {
    index();
    const auto found = m_places.find(object);
    return found == m_places.end() ? nullptr : &*found->second;
}

AR_ObjectImage* AR_ObjectImages::nextBehind(const std::string& object) const {
    if (!find(object)) return nullptr;
    const auto next = std::next(m_places.at(object));
    return next == m_images.end() ? nullptr : &*next;
}

void AR_ObjectImages::put(const std::string& object, const std::string& image) {
    if (AR_ObjectImage* there = find(object)) return void(there->image = image);
    m_places.emplace(object, m_images.insert(m_images.end(), {object, image}));
}

void AR_ObjectImages::erase(const std::string& object) {
    if (!find(object)) return;
    const auto place = m_places.find(object);
    // The node goes first, because `place` holds the iterator to it.
    m_images.erase(place->second);
    m_places.erase(place);
}
