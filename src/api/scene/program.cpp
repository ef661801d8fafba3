// VoUniverse: the user's project and time, and what only a program with windows has.
#include <algorithm>
#include <cstring>
#include <filesystem>
#include <string>

#include "animation/frame.h"
#include "animation/playback.h"
#include "api/core/guards.h"
#include "base/os/files.h"
#include "files/scenes/retrieve.h"
#include "geometry/edits/reversal.h"
#include "shading/render_options.h"
#include "system/projects.h"
#include "vorel/VoUniverse.h"

// ---- Files of the project

namespace {

// Answers a program's questions about project files, time ranges and the screen. This table maps a
// directory type to a project folder by position, so its order must follow VoDirectoryType; its 17
// entries serve types 0 to 16. expandFileName screens a name, looks up the folder here and builds
// the full path. Calls that need windows give fixed answers.
constexpr ProjectKind kFolders[] = {
    PROJECT_ANIMATION, PROJECT_IMAGES,    PROJECT_OTHER,     PROJECT_SHADERS,   PROJECT_SHADERS,
    PROJECT_ANIMATION, PROJECT_OTHER,     PROJECT_OTHER,     PROJECT_ANIMATION, PROJECT_OTHER,
    PROJECT_ANIMATION, PROJECT_ANIMATION, PROJECT_ANIMATION, PROJECT_SHADERS,   PROJECT_STAGE_SETS,
    PROJECT_TEXTURES,  PROJECT_MODELS,
};

// Canonicalizing catches names that climb out later on: a/../../b does not begin with two dots,
// but reduces to ../b.
bool leadsOut(const std::string& name) {
    return name.starts_with("..") || qxOS::Filename(name).isAbsolute() ||
           qxOS::Filename::canonicalize(name).starts_with("..");
}

}  // namespace

// Once both pointers are known to be there, path is emptied, so later refusals leave an empty
// string. A missing file is different: path then holds the full name and the status is
// kNoSuchFile.
VoStatusCode VoUniverse::expandFileName(char path[260], const char* fileName, VoDirectoryType type) {
    constexpr size_t kRoom = 260;
    if (!path || !fileName) return fail(54000, kInvalidArgument);
    *path = 0;
    if (leadsOut(fileName)) return fail(54001, kInvalidArgument);
    if (type < 0 || type >= static_cast<int>(std::size(kFolders))) return kInvalidArgument;
    if (std::strlen(fileName) >= kRoom) return kInvalidArgument;
    const std::string full =
        projectPathFor(kFolders[type], fileName).fullPath();  // the next one lies there, too
    // The longest path that fits has 259 characters, which leaves one place for the closing zero.
    if (full.size() >= kRoom) return kInvalidArgument;  // a part of it would be the path of something else
    *std::ranges::copy(full, path).out = 0;
    return qxOS::doesFileExist(full) ? kSuccess : kNoSuchFile;
}

VoStatusCode VoUniverse::retrieveStageSet(const char* fileName, bool) {
    return fileName ? kFailure : kInvalidArgument;
}
VoStatusCode VoUniverse::saveStageSet(const char* fileName) {
    return fileName ? kFailure : kInvalidArgument;
}

void api_set_legacy_converter_path() {
    std::error_code error;
    // On Linux this link names the running executable, and its folder becomes the path. If it
    // cannot be read, the earlier setting stays.
    const auto program = std::filesystem::read_symlink("/proc/self/exe", error);
    if (!error) setLegacyTranslatorPath(program.parent_path().c_str());
}

// ---- Time

double VoUniverse::currentTime() {
    return AN_get_current_frame();
}

// The outputs are written after the switch, so an unknown type leaves them untouched.
VoStatusCode VoUniverse::frameRange(VoFrameRangeType type, double& start, double& end, double& by) {
    AN_FrameRange range;
    switch (type) {
        case kPlayedFrames:
            range = AN_get_frame_range();
            break;
        case kAnimatedFrames:
            range = AN_get_anim_range();
            break;
        case kRenderedFrames:
            range = {Render_opt.rangeStart, Render_opt.rangeEnd, Render_opt.rangeBy};
            break;
        default:
            return kInvalidArgument;
    }
    start = range.from;
    end = range.to;
    by = range.by;
    return kSuccess;
}

// ---- What is shown

void VoUniverse::reverseFlippedObjects() {
    if (isInitialized()) MO_reverse_flipped_objects();
}

// From here on the answers are constants, and the calls that return kFailure leave their output
// arguments alone.
int VoUniverse::applicationMode() {
    return 0;
}
bool VoUniverse::constructionPlaneInEffect() {
    return false;
}
VoStatusCode VoUniverse::constructionPlaneTransform(double (*)[4]) {
    return kFailure;
}
VoStatusCode VoUniverse::coordinateSystem(int&) {
    return kFailure;
}
VoStatusCode VoUniverse::redrawScreen(unsigned) {
    return kFailure;
}
VoStatusCode VoUniverse::userPrefColor(int, int&, int&, int&) {
    return kFailure;
}
VoStatusCode VoUniverse::setUserPrefColor(int, int, int, int) {
    return kFailure;
}
VoStatusCode VoUniverse::writeSDL(const char*, bool) {
    return kFailure;
}
VoStatusCode VoUniverse::writeSDLNoAnimation(const char*, bool) {
    return kFailure;
}
