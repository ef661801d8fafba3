// Edits of what the scene shows of others. All of them can be undone. What the user sets on files and filesets is changed with `change`
// (application/change.h).
#pragma once
#include <memory>
#include <string>

#include "references/placements.h"

namespace qxDMD {

// ---- Files

/// Files that one import may bring, with all that they show in their turn.
constexpr size_t kMostFiles = 100'000;

/// A scene or its data file, with all that it shows in its turn, at the end of the scene's own files. The data file of a scene is made
/// beside it, and used again while the scene hasn't changed. Null, with nothing changed, where that fails, and for what is shown already:
/// the status, an `hpfStatus`, is good then. One that was shown without its data has them now.
RefFile* REF_import(const std::string& path, int32_t* status = nullptr);
/// In no place, and without data: for who knows where the file will be.
RefFile* REF_new_empty_file(const std::string& dataPath);

/// At the end of the fileset, or of what another file shows. False for a file that would show itself.
bool REF_put_file(RefFile& file, RefFileset& fileset, RefFile* parent = nullptr);
/// A new instance with all that the file shows, in an alternative.
RefFile* REF_put_instance(RefFile& file, RefFileset& alternative);
/// The same in no place yet: it belongs to the caller.
std::unique_ptr<RefFile> REF_new_instance(RefFile& file);
/// With what it shows, and with all instances of these.
void REF_remove_file(RefFile& file);

// ---- Filesets

/// Its name becomes unique. An empty one stands for "Alternative", "Alternative #2" ...
RefFileset* REF_new_alternative(const std::string& name);
/// "Copy of Night", "Copy (2) of Night" ..., with instances of the same files. Null for the scene's own.
RefFileset* REF_copy_alternative(const RefFileset& from);
void REF_remove_fileset(RefFileset& fileset);
/// Takes all files out. Users have the scene's own fileset emptied only: alternatives need one before them.
void REF_empty_fileset(RefFileset& fileset);
/// Those of alternatives are unique. An empty one changes nothing.
void REF_set_name(RefFileset& fileset, const std::string& name);

// ---- Layers and objects, as they are shown here

void REF_change_layer(RefLayer& layer, const RefLayerSettings& settings);
void REF_remove_layer(RefLayer& layer);
void REF_remove_object(RefObject& object);

/// Puts what is in no place at the end of one, for scenes that nobody sees yet: without history, and without telling of it.
void REF_link_file(std::unique_ptr<RefFile> file, RefFileset* fileset, RefFile* parent);

/// How a file looks in its fileset, for who shows it in another one.
RefShownAs REF_shown_without(const RefFile& file, const RefFilesetSettings& from,
                             const RefFilesetSettings& to = {});

/// Tells of changes of a file, and of those that concern them, at the files that it shows.
void REF_announce(RefFile& file, int changes);
/// Data that were missing are there: so are the objects of all files that show them.
void REF_announce_return(const RefSource& source);

}  // namespace qxDMD
