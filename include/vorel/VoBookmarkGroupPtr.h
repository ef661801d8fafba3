// A group of view bookmarks, with masks that say what of its bookmarks counts when one is recalled. Handles are as those of
// VoBookmarkPtr.
#pragma once
#include <array>
#include <memory>

#include "vorel/export.h"

class ViewBookMarkGroup;

class VOREL_API VoBookmarkGroupPtr {
 public:
    using Id = std::array<unsigned, 4>;

    /// False without a scene, and without a name. A name that is taken gets a number.
    static bool createGroup(const char* name, bool view, bool shading, bool geometryViz, bool layerViz,
                            bool categoryViz, bool geometrySelection);

    const char* getName() const;
    void setName(const char* name);
    /// False when the group is gone.
    bool getUuid(Id& id) const;
    void setUuid(const Id& id);

    bool isViewMaskSet() const;
    bool isShadingMaskSet() const;
    bool isGeometryVizMaskSet() const;
    bool isLayerVizMaskSet() const;
    bool isCategoryVizMaskSet() const;
    bool isGeometrySelectionMaskSet() const;
    void setViewMask(bool on);
    void setShadingMask(bool on);
    void setGeometryVizMask(bool on);
    void setLayerVizMask(bool on);
    void setCategoryVizMask(bool on);
    void setGeometrySelectionMask(bool on);

 private:
    friend class VoBookmarksExt;
    explicit VoBookmarkGroupPtr(std::weak_ptr<ViewBookMarkGroup> group) : m_group(std::move(group)) {}

    std::weak_ptr<ViewBookMarkGroup> m_group;
};
