// The images that a texture shows on single objects, in the order in which they were added. Finding one costs the same however
// many there are.
#pragma once
#include <list>
#include <string>
#include <unordered_map>
#include <vector>

#include "base/fields.h"
#include "shading/parameters.h"

struct AR_ObjectImage {
    std::string object;
    std::string image;
    bool operator==(const AR_ObjectImage&) const = default;
};
template <class Io>
void fields(Io& io, AR_ObjectImage& i) {
    io("object", i.object);
    io("image", i.image, NamesFile);
}

class AR_ObjectImages {
 public:
    AR_ObjectImages() = default;
    AR_ObjectImages(const AR_ObjectImages& other) : m_list(other.list()) {}
    AR_ObjectImages& operator=(const AR_ObjectImages& other);
    friend bool operator==(const AR_ObjectImages& a, const AR_ObjectImages& b) {
        return a.list() == b.list();
    }

    /// The plain list, for files and whoever else goes through all of it. It is good until one is looked for by its object.
    std::vector<AR_ObjectImage>& list() const;
    auto begin() const { return list().begin(); }
    auto end() const { return list().end(); }

    AR_ObjectImage* first() const;
    // Null for an object without one.
    AR_ObjectImage* find(const std::string& object) const;
    AR_ObjectImage* nextBehind(const std::string& object) const;
    /// In the place of the one that the object had.
    void put(const std::string& object, const std::string& image);
    void erase(const std::string& object);

 private:
    using Images = std::list<AR_ObjectImage>;
    void index() const;

    // The images are in the one or in the other, as they were asked for last.
    mutable std::vector<AR_ObjectImage> m_list;
    mutable Images m_images;
    mutable std::unordered_map<std::string, Images::iterator> m_places;
};
