// Makes view bookmarks, and walks those of the current scene in the order in which they came:
//
//     for (std::unique_ptr<VoBookmarkPtr> at(VoBookmarksExt::firstBookmark()); at;
//          at.reset(VoBookmarksExt::nextBookMark(at.get())))
//         puts(at->getName());
#pragma once
#include "vorel/VoBookmarkGroupPtr.h"
#include "vorel/VoBookmarkPtr.h"

class VOREL_API VoBookmarksExt {
 public:
    // The answer stands for the new bookmark in assignBookmarkToGroupByName. Null without a scene, without a name, and
    // for what is no number; a name that is taken gets one behind it.

    /// With the lens of a new perspective camera.
    static void* create(const char* name, float eyeX, float eyeY, float eyeZ, float viewX, float viewY,
                        float viewZ, float upX, float upY, float upZ);
    /// `fov` is in degrees, `min` and `max` are corners of what the window shows.
    static void* create(const char* name, float eyeX, float eyeY, float eyeZ, float viewX, float viewY,
                        float viewZ, float upX, float upY, float upZ, double nearPlane, double farPlane,
                        double fov, float perspGain, float oDistance, float fDistance, const double min[3],
                        const double max[3], bool perspective, float aspectRatio);

    // New handles, for the caller to delete. Null when there is none.
    static VoBookmarkPtr* firstBookmark();
    static VoBookmarkPtr* nextBookMark(const VoBookmarkPtr* bookmark);
    static VoBookmarkGroupPtr* firstBookmarkGroup();
    static VoBookmarkGroupPtr* nextBookMarkGroup(const VoBookmarkGroupPtr* group);

    /// The bookmark may be in any stage. False when that has no group of exactly that name, and for what is no bookmark.
    static bool assignBookmarkToGroupByName(void* bookmark, const char* group);
    /// Always false: no group is the active one.
    static bool getActiveGroupId(VoBookmarkGroupPtr::Id& id);
};
