// Stages present the loaded universes: each has a name, a scene file and a visibility, and plays up to three roles. A
// stage and its universe are tied by their common name.
#pragma once
#include <string>

struct IR_ShaderEntry;
struct VO_Universe;

namespace qxRTB {
template <class... Args>
class Signal;
}

class VO_Stage {
 public:
    static qxRTB::Signal<VO_Stage*> sigStageCreated;  ///< when it has its place and its roles
    static qxRTB::Signal<VO_Stage*> sigStageDeleted;  ///< while it still has them
    static qxRTB::Signal<VO_Stage*> sigStageRenamed;

    /// Joins the list at its end and becomes active, and takes the other roles when they are free. A name that another
    /// stage has is made unique.
    VO_Stage(const char* name, const char* wireFile, bool followOption);
    ~VO_Stage();
    VO_Stage(const VO_Stage&) = delete;
    VO_Stage& operator=(const VO_Stage&) = delete;

    static VO_Stage* topStage();
    static VO_Stage* activeStage();      ///< its universe is the current one
    static VO_Stage* windowStage();      ///< its windows are shown
    static VO_Stage* backgroundStage();  ///< supplies the environment
    static void setActiveStage(VO_Stage* stage);
    /// Both answer the stage that had the role.
    static VO_Stage* setWindowStage(VO_Stage* stage);
    static VO_Stage* setBackgroundStage(VO_Stage* stage);

    static VO_Stage* find(const char* name);
    /// Upper and lower case don't count.
    static VO_Stage* findByWireFile(const char* wireFile);

    /// Null puts the stage last, or first.
    static void insertAfter(VO_Stage* stage, VO_Stage* after);
    static void insertBefore(VO_Stage* stage, VO_Stage* before);
    static void unlink(VO_Stage* stage);
    /// Hands the stage's roles to a neighbour and deletes it; its universe is gone already. Without a neighbour a fresh
    /// stage with an empty universe takes its place, and the answer is false.
    static bool remove(VO_Stage* stage);

    VO_Stage* next() const { return m_next; }
    VO_Universe* universe() const;
    const std::string& name() const { return m_name; }
    void setName(const std::string& name);
    const char* wireFile() const { return m_wireFile.empty() ? nullptr : m_wireFile.c_str(); }
    void setWireFile(const char* wireFile);
    bool fileChanged() const { return m_fileChanged; }
    bool isVisible() const { return m_visible; }
    void setVisible(bool visible) { m_visible = visible; }
    bool isLoaded() const { return m_loaded; }
    void setLoaded() { m_loaded = true; }
    /// The shader that new objects get.
    const std::string& defaultShader() const { return m_defaultShader; }
    void setDefaultShader(const std::string& name) { m_defaultShader = name; }
    /// The entry's shader for the new objects of the active stage.
    static void setDefaultShaderFrom(const IR_ShaderEntry* entry);

 private:
    VO_Stage* m_next = nullptr;
    std::string m_name;
    std::string m_wireFile;
    std::string m_defaultShader = "DefaultShader";
    bool m_visible = true;
    bool m_loaded = false;
    bool m_fileChanged = false;
};

// ---- Programs may delete any stage while they hear of a change. Whoever goes on with a universe keeps records
// (`qxHearthBase::RecordsStay`), and looks again.

/// False for null and for one that is deleted.
bool VO_isListed(const VO_Universe* universe);
/// Its deletion has begun, and programs hear of that of its nodes.
bool VO_isGoing(const VO_Universe* universe);

/// The active stage's for null.
const char* VO_StageGetName(const VO_Stage* stage);
void VO_StageSetWireFile(VO_Stage* stage, const char* wireFile);

// ---- What the interface does with stages, by name. Null names the current universe; false when there is none.

VO_Universe* VO_StageAPI_create(const char* name);
bool VO_StageAPI_setActive(VO_Stage* stage);
bool VO_StageAPI_setActive(const char* name);
bool VO_StageAPI_delete(const char* name);
bool VO_StageAPI_deleteAll();
/// Moves what is in a stage into the current one, which takes over its roles; the stage goes.
bool VO_StageAPI_merge(const char* name);
/// All others; false when there are none. The current stage then has every role.
bool VO_StageAPI_mergeAll();
bool VO_StageAPI_rename(const char* name, const char* newName);
bool VO_StageAPI_visibility(const char* name, bool* visible);
bool VO_StageAPI_setVisibility(const char* name, bool visible);
bool VO_StageAPI_setWindowSource(const char* name);
bool VO_StageAPI_setBackgroundSource(const char* name);
const char* VO_StageAPI_wireFile(const VO_Stage* stage);
bool VO_StageAPI_setWireFile(VO_Stage* stage, const char* wireFile);
void VO_StageAPI_setActiveWireFile(const char* wireFile);
