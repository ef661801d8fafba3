// Universes for files that hold only a part of the current one. They borrow that part as long as they live.
#pragma once
#include <cstdint>
#include <memory>
#include <vector>

struct CommandList;
struct IR_ShaderEntry;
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

/// One entry; of those that consist of others, the whole list.
class hpfShaderParts : public hpfParts {
 public:
    hpfShaderParts(IR_ShaderEntry& entry, bool withHardwareShading);
    ~hpfShaderParts();

 private:
    IR_ShaderEntry* m_alone = nullptr;  ///< taken out of its list
    IR_ShaderEntry* m_next = nullptr;
    IR_ShaderEntry* m_prev = nullptr;
};

class hpfPresetParts : public hpfParts {
 public:
    explicit hpfPresetParts(MO_Command& command);
};

class hpfVariantParts : public hpfParts {
 public:
    explicit hpfVariantParts(const std::vector<ViewBookMark*>& bookmarks);
};
