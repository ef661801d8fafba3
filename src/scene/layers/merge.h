// How the layers of one scene join those of another: each becomes the one of the same name in the same folders, or a new
// one behind those that are there.
#pragma once
#include <cstddef>
#include <vector>

struct LayerTable;
struct MO_Layer;

class LayerMerge {
 public:
    /// Only looks: nothing changes before `run`.
    LayerMerge(const LayerTable& from, LayerTable& into);

    /// There are numbers left for all layers that have to be made.
    bool hasRoom() const;
    /// Makes them, and makes the other scene's current layer the current one.
    void run();
    /// What a layer has become. Numbers that no layer had stand for the default layer.
    int operator[](int number) const;

 private:
    struct Image {
        MO_Layer* layer = nullptr;
        bool isMissing = false;
    };
    Image& imageOf(const MO_Layer& layer);
    void noteMissing(const MO_Layer* layer);
    MO_Layer* make(const MO_Layer& like, MO_Layer* folder, MO_Layer* after);

    const LayerTable& m_from;
    LayerTable& m_into;
    std::vector<Image> m_images;  ///< by the old numbers
    size_t m_missing = 0;
};
