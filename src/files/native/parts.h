// Universes for files that hold only a part of the current one. They borrow that part as long as they live.
#pragma once
#include <cstdint>
#include <memory>
#include <vector>

struct CommandList;
struct MO_Command;
struct VO_Universe;
class ViewBookMark;
class ViewBookMarkGroup;

class hpfParts {
 public:
    hpfParts();
    ~hpfParts();
    hpfParts(const hpfParts&) = delete;
    hpfParts& operator=(const hpfParts&) = delete;

    VO_Universe* universe;  ///< with a scene graph that holds nothing
    int32_t presetNumber = -1;
};

/// The scene that an entry of the list of shaders belongs to, as far as such entries need it: textures and lights have nodes.
/// The file's store picks out the entry (`hpfStoreOptions::entry`).
class hpfShaderParts : public hpfParts {
 public:
    explicit hpfShaderParts(bool withHardwareShading);
    ~hpfShaderParts();
};

class hpfPresetParts : public hpfParts {
 public:
    explicit hpfPresetParts(MO_Command& command);
};

class hpfVariantParts : public hpfParts {
 public:
    explicit hpfVariantParts(const std::vector<ViewBookMark*>& bookmarks);
};
