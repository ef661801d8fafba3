// What two scenes show of others is shown by one of them.
#include <algorithm>
#include <utility>

#include "application/undo.h"
#include "display/views/bookmarks.h"
#include "events/events.h"
#include "files/native/messages.h"
#include "files/scenes/merge.h"
#include "references/edits.h"
#include "universe/universe.h"

namespace qxDMD {

namespace {

/// Bookmarks name alternatives.
void renameInBookmarks(VO_Universe& universe, const std::string& before, const std::string& now) {
    const auto rename = [&](std::string& name) {
        if (name == before) name = now;
    };
    // `nameOf` must return a reference into the list, as the name is changed in place.
    const auto renameAll = [&](auto& lists, auto nameOf) {
        for (auto* list : {&lists.visible, &lists.invisible})
            for (auto& each : *list) rename(nameOf(each));
    };
    for (const auto& bookmark : universe.bookmarks) {
        renameAll(bookmark->fileSets, [](std::string& name) -> std::string& { return name; });
        // Files are keyed by a pair that begins with the fileset's name; for layers that pair is
        // itself the first half of another.
        renameAll(bookmark->files, [](auto& file) -> std::string& { return file.first; });
        renameAll(bookmark->fileLayers, [](auto& layer) -> std::string& { return layer.first.first; });
    }
}

// Moves the filesets of one universe into another. Files are taken over first, while `m_from`
// still lists them, and are told of last, when they all have their place.
class Joining {
 public:
    Joining(VO_Universe& source, RefUniverse& from, RefUniverse& to)
        : m_source(source), m_from(from), m_to(to) {}

    void run() {
        const qxHearthBase::RecordsStay stay;
        for (RefFileset* fileset : m_from.filesets)
            for (RefFile* file = fileset->first; file; file = nextFile(file)) takeOver(*file);
        // Must come before the loop below, which fills `m_to.filesets`.
        if (m_to.filesets.empty()) {
            m_to.isVisible = m_from.isVisible;
            m_to.colour = m_from.colour;
        }
        // Emptied by the exchange, so that `m_from` no longer holds filesets which now belong to
        // `m_to` or are deleted.
        for (RefFileset* fileset : std::exchange(m_from.filesets, {}))
            fileset->isAlternative ? addAlternative(*fileset) : addOriginals(*fileset);
        ++m_to.changes;
        for (RefFile* file : m_files) MSG_send_ref_file_added(*file);
    }

 private:
    void takeOver(RefFile& file) {
        file.source = m_to.adopt(file.source);
        file.isPicked = false;
        file.picks = nullptr;
        if (file.original) {
            // The instance moves from one register to the other along with its file.
            m_from.instances.remove(file.original, &file);
            m_to.instances.add(file.original, &file);
        }
        m_files.push_back(&file);
    }

    void add(RefFileset& fileset) {
        fileset.isPicked = false;
        m_to.filesets.push_back(&fileset);
        MSG_send_ref_fileset_added(fileset);
    }

    void addAlternative(RefFileset& fileset) {
        const std::string name = std::exchange(fileset.name, {});
        VO_makeUniqueShaderName(name.c_str(), &fileset.name);
        // If the coming "Night" has to take another name, only the bookmarks of its own scene
        // follow; those of the other scene still mean their own "Night".
        if (fileset.name != name) renameInBookmarks(m_source, name, fileset.name);
        add(fileset);
    }

    void addOriginals(RefFileset& from) {
        if (m_to.filesets.empty()) return add(from);
        RefFileset& to = *m_to.filesets.front();
        while (RefFile* file = from.first) {
            // The two filesets may have different settings, so the file's own are worked out anew
            // for `to`.
            const RefShownAs shown = REF_shown_without(*file, from, to);
            file->isVisible = shown.isVisible;
            file->colour = shown.colour;
            file->transform = shown.transform;
            // Taken off the list before `next` is cleared and `to` gets the file. The loop ends
            // with `from` empty, so deleting it takes no files along.
            from.first = file->next;
            file->next = file->prev = nullptr;
            REF_link_file(std::unique_ptr<RefFile>(file), &to, nullptr);
        }
        // Told before the fileset is deleted, as the message refers to it.
        MSG_send_ref_fileset_removed(from);
        delete &from;
        MSG_send_ref_fileset_modified(to, {RefFilesetModification::Files});
    }

    VO_Universe& m_source;
    RefUniverse &m_from, &m_to;
    std::vector<RefFile*> m_files;
};

}  // namespace

}  // namespace qxDMD

void VO_mergeReferences(VO_Merge& merge) {
    using namespace qxDMD;
    RefUniverse* const coming = RefUniverse::find(&merge.source);
    if (!coming) return;
    // Posted even when no filesets come along.
    for (const auto& [code, file] : std::exchange(coming->problems, {}))
        postStoreRetrieveMessage(code, SR_WARNING, file);
    if (!coming->filesets.empty()) Joining(merge.source, *coming, *RefUniverse::current()).run();
}
