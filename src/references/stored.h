// What a stored scene holds of the others that it shows: what the user has set, and where their data files lie.
#pragma once
#include <string>
#include <vector>

#include "references/placements.h"

namespace qxDMD {

struct RefStoredSource {
    std::string dataPath;  ///< relative ones start at the folder of the stored scene
    std::string scene;
    std::array<uint32_t, 4> uuid{};
    RefLandmarks landmarks;
};
struct RefStoredFileset {
    bool isAlternative = false;
    RefFilesetSettings settings;
};
/// Whatever it refers to stands before it.
struct RefStoredFile {
    int32_t source = 0;
    int32_t fileset = 0;
    int32_t parent = -1;
    int32_t original = -1;
    RefPlacement placement;
    bool isShownByScene = false;
    RefShownAs shownAs;  ///< by that scene
    std::vector<RefWorn> worn;
    bool closesCircle = false;
};
struct RefStored {
    std::string folder;  ///< that the scene was stored in
    bool isVisible = true;
    RefColour colour;
    std::vector<RefStoredSource> sources;
    std::vector<RefStoredFileset> filesets;
    std::vector<RefStoredFile> files;
};

RefStored REF_collect(const RefUniverse& universe);
/// Into the current universe, which shows nothing yet. Where a data file is gone, all settings stay for the day when it is back. What is
/// wrong goes to the universe's problems.
void REF_bring_back(RefStored& stored, const std::string& folder);

/// Bookmarks of the current universe that name data which were made anew, when all of it is read.
void REF_renumber_bookmarks();

template <class Io>
void fields(Io& io, RefStoredSource& s) {
    io("dataPath", s.dataPath);
    io("scene", s.scene);
    io("uuid", s.uuid);
    io("landmarks", s.landmarks);
}
template <class Io>
void fields(Io& io, RefStoredFileset& f) {
    io("isAlternative", f.isAlternative);
    io("settings", f.settings);
}
template <class Io>
void fields(Io& io, RefStoredFile& f) {
    io("source", f.source);
    io("fileset", f.fileset);
    io("parent", f.parent);
    io("original", f.original);
    io("placement", f.placement);
    io("isShownByScene", f.isShownByScene);
    io("shownAs", f.shownAs);
    io("worn", f.worn, Since(2));
    io("closesCircle", f.closesCircle, Since(3));
}
template <class Io>
void fields(Io& io, RefStored& s) {
    io("isVisible", s.isVisible);
    io("colour", s.colour);
    io("sources", s.sources);
    io("filesets", s.filesets);
    io("files", s.files);
    io("folder", s.folder, Since(2));
}

}  // namespace qxDMD
