// What the layers ask of rooms that stand beside them. Each room fills in its own fields while the library is being
// loaded; until then a field answers "nothing there".
#pragma once

struct VO_Universe;

struct LayerNeighbours {
    // Categories: false when every category that holds the layer is switched off
    bool (*shownByCategories)(int layer) = [](int) { return true; };

    // Displayables: what kinds of them lie on a layer, and their way out of one that is deleted
    struct Displayables {
        bool constructionEntities = false;
        bool others = false;
    };
    Displayables (*displayablesOn)(int layer, VO_Universe* universe) = [](int, VO_Universe*) {
        return Displayables();
    };
    void (*layerGone)(int layer) = [](int) {};

    // Symmetry: mirrored copies appear on layers marked LY_SYMMETRY_ON_MARK and go from those marked
    // LY_SYMMETRY_OFF_MARK
    void (*makeMirroredCopies)() = [] {};
    void (*removeMirroredCopies)() = [] {};
};

inline constinit LayerNeighbours LY_neighbours;
