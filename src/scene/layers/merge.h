// How the layers of one scene join those of another. The user's options say whether each becomes the one of the same name
// in the same folders, comes as a new one, or gives all that is on it to a single layer.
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
    /// Makes them. Where layers of the same name become one, the other scene's current layer becomes the current one.
    void run();
    /// What a layer has become. Numbers that no layer had stand for the default layer.
    int operator[](int number) const;

 private:
    /// As the option "ly_merge_mode" has them.
    enum class Mode : int { Match, Copy, OneLayer, CurrentLayer, DuplicateSelected };
    struct Image {
        MO_Layer* layer = nullptr;
        bool isMissing = false;
    };

    Mode askedMode();
    Image& imageOf(const MO_Layer& layer);
    void findMatches();
    void noteMissing(const MO_Layer* layer);
    void makeMissing();
    MO_Layer* make(const MO_Layer& like, MO_Layer* folder, MO_Layer* after);
    MO_Layer* theOneLayer();
    MO_Layer* duplicate(const MO_Layer& layer, MO_Layer* folder, MO_Layer* after);

    const LayerTable& m_from;
    LayerTable& m_into;
    bool m_keepsCurrentLayer = false;  ///< that of the other scene
    const Mode m_mode;
    std::vector<Image> m_images;  ///< by the old numbers
    std::vector<MO_Layer*> m_selected;
    size_t m_missing = 0;
};
