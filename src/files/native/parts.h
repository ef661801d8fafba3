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

/// What the rooms of commands and bookmarks tell of their objects. They fill this in while the library is being loaded.
struct hpfPartsRooms {
    int32_t (*commandType)(const MO_Command& command) = [](const MO_Command&) -> int32_t { return -1; };
    /// A list of the command alone, which has let go of its inputs and results until the list goes.
    std::shared_ptr<CommandList> (*settingsOf)(MO_Command& command) =
        [](MO_Command&) -> std::shared_ptr<CommandList> { return nullptr; };
    std::shared_ptr<ViewBookMarkGroup> (*groupOf)(const ViewBookMark& bookmark) =
        [](const ViewBookMark&) -> std::shared_ptr<ViewBookMarkGroup> { return nullptr; };
};
inline constinit hpfPartsRooms hpf_partsRooms;
