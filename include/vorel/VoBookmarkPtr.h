// A view bookmark: how a camera saw the scene, and what was shown then. VoBookmarksExt makes bookmarks and finds them.
//
// Handles can be copied. Once the bookmark is gone they answer 0, false, null and empty lists, and setters do nothing. Nothing
// here can be undone.
#pragma once
#include <array>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "vorel/export.h"

class ViewBookMark;

class VOREL_API VoBookmarkPtr {
 public:
    /// The persistent identifier of a node, an entity, a file ...
    using Id = std::array<unsigned, 4>;
    using File = std::pair<std::string, Id>;

    /// Good until the bookmark is renamed or gone.
    const char* getName() const;
    /// That of its group.
    const char* getTabName() const;
    /// False when it is in no group.
    bool getGroupUuid(Id& id) const;
    bool isPinned() const;

    // ---- The camera

    bool isPerspective() const;
    void getEye(double& x, double& y, double& z) const;
    void getView(double& x, double& y, double& z) const;
    void getUp(double& x, double& y, double& z) const;
    double getNearPlane() const;
    double getFarPlane() const;
    float getFov() const;
    float getPerspGain() const;
    float getODistance() const;
    float getFDistance() const;
    /// Two corners of what the window showed.
    void getMin(double& x, double& y, double& z) const;
    void getMax(double& x, double& y, double& z) const;
    double getWindowAspectRatio() const;
    bool isShaded() const;

    // ---- What was shown and what was hidden. Getters append to the list, setters replace what the bookmark has.

    // Nodes, and construction entities
    void getDagVisibleList(std::vector<Id>& list) const;
    void setDagVisibleList(const std::vector<Id>& list);
    void getDagInvisibleList(std::vector<Id>& list) const;
    void setDagInvisibleList(const std::vector<Id>& list);
    void getDispVisibleList(std::vector<Id>& list) const;
    void setDispVisibleList(const std::vector<Id>& list);
    void getDispInvisibleList(std::vector<Id>& list) const;
    void setDispInvisibleList(const std::vector<Id>& list);

    // Layers by their numbers, and categories by their names
    void getLayerVisibleList(std::vector<int>& list) const;
    void setLayerVisibleList(const std::vector<int>& list);
    void getLayerInvisibleList(std::vector<int>& list) const;
    void setLayerInvisibleList(const std::vector<int>& list);
    void getCategoryVisibleList(std::vector<std::string>& list) const;
    void setCategoryVisibleList(const std::vector<std::string>& list);
    void getCategoryInvisibleList(std::vector<std::string>& list) const;
    void setCategoryInvisibleList(const std::vector<std::string>& list);

    // Referenced files: sets of them, single ones, and their layers
    void getRefFileSetVisibleList(std::vector<std::string>& list) const;
    void setRefFileSetVisibleList(const std::vector<std::string>& list);
    void getRefFileSetInvisibleList(std::vector<std::string>& list) const;
    void setRefFileSetInvisibleList(const std::vector<std::string>& list);
    void getRefFileVisibleList(std::vector<File>& list) const;
    void setRefFileVisibleList(const std::vector<File>& list);
    void getRefFileInvisibleList(std::vector<File>& list) const;
    void setRefFileInvisibleList(const std::vector<File>& list);
    void getRefLayerVisibleList(std::vector<std::pair<File, int>>& list) const;
    void setRefLayerVisibleList(const std::vector<std::pair<File, int>>& list);
    void getRefLayerInvisibleList(std::vector<std::pair<File, int>>& list) const;
    void setRefLayerInvisibleList(const std::vector<std::pair<File, int>>& list);

    // Layers whose symmetry was on or off
    void getSymmetryOnList(std::vector<int>& list) const;
    void setSymmetryOnList(const std::vector<int>& list);
    void getSymmetryOffList(std::vector<int>& list) const;
    void setSymmetryOffList(const std::vector<int>& list);

    /// Switch shaders, each with the name of the shader that it was switched to.
    void getSwitchShaderAssignments(std::vector<std::pair<Id, std::string>>& list) const;
    void setSwitchShaderAssignments(const std::vector<std::pair<Id, std::string>>& list);

 private:
    friend class VoBookmarksExt;
    friend bool HPF_storeVariants(const std::vector<VoBookmarkPtr>& bookmarks, const char* fileName);
    explicit VoBookmarkPtr(std::weak_ptr<ViewBookMark> bookmark) : m_bookmark(std::move(bookmark)) {}

    std::weak_ptr<ViewBookMark> m_bookmark;
};
