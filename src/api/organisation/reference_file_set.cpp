/*
 * Gives access to a set of referenced files: its name, visibility and colour, the walk through its
 * files, and moving files in and out. Sets come in two sorts, and isAlternative decides which
 * calls apply. Ordinary sets take files themselves through addReferenceFile(), while alternative
 * sets take instances through methods of their own. The walk starts at the first file and follows
 * nextFile(), either with a new wrapper for each step or by moving the one given.
 */
#include "vorel/VoReferenceFileSet.h"

#include "api/organisation/references.h"
#include "vorel/VoReferenceFile.h"

using qxDMD::RefFile;
using qxDMD::RefFileset;
using qxDMD::RefFilesetSettings;

namespace {

RefFileset* of(const VoReferenceFileSet* set) {
    return recordOf<RefFileset>(set);
}
// Steps at least once, then goes on past files with a parent if only the top level is wanted.
// Where nextFile() leads from A to its child B and then to C, a top-level step from A gives C.
RefFile* fileBehind(const RefFile* file, bool topLevelOnly) {
    do file = nextFile(file);
    while (file && topLevelOnly && file->parent);
    return const_cast<RefFile*>(file);
}

}  // namespace

VoReferenceFileSet::VoReferenceFileSet() = default;

VoObjectType VoReferenceFileSet::type() const {
    return kReferenceFileSetType;
}
VoObject* VoReferenceFileSet::copyWrapper() const {
    return isValid() ? VoFriend::constructReferenceFileSet(of(this)) : nullptr;
}
VoStatusCode VoReferenceFileSet::deleteObject() {
    if (!isValid()) return kInvalidWrapper;
    RefFileset& set = *of(this);
    // An alternative set is removed altogether, while an ordinary one only loses its files and
    // stays.
    set.isAlternative ? qxDMD::REF_remove_fileset(set) : qxDMD::REF_empty_fileset(set);
    return kSuccess;
}

const char* VoReferenceFileSet::name() const {
    return isValid() ? of(this)->name.c_str() : nullptr;
}
VoStatusCode VoReferenceFileSet::setName(const char* name) {
    if (!isValid()) return kInvalidWrapper;
    if (!name) return kInvalidArgument;
    qxDMD::REF_set_name(*of(this), name);
    return kSuccess;
}
bool VoReferenceFileSet::isAlternative() const {
    return isValid() && of(this)->isAlternative;
}

bool VoReferenceFileSet::isVisible() const {
    // Asks isShown() and not the isVisible setting that setVisible() changes, so what was set and
    // what is read here need not agree.
    return isValid() && of(this)->isShown();
}
VoStatusCode VoReferenceFileSet::setVisible(bool visible) {
    return api::setVisible(of(this), &RefFilesetSettings::isVisible, visible);
}
bool VoReferenceFileSet::hasColour() const {
    return isValid() && of(this)->colour.isSet;
}
bool VoReferenceFileSet::getColour(unsigned char rgba[4]) const {
    return api::getColour(of(this), rgba);
}
VoStatusCode VoReferenceFileSet::setColour(unsigned char rgba[4]) {
    return api::setColour(of(this), &RefFilesetSettings::colour, rgba);
}

VoReferenceFile* VoReferenceFileSet::firstReferenceFile() const {
    return isValid() ? api::wrapped<VoFriend::constructReferenceFile>(of(this)->first) : nullptr;
}
VoReferenceFile* VoReferenceFileSet::nextReferenceFile(const VoReferenceFile* file) const {
    const auto* record = recordOf<RefFile>(file);
    // A file of another set ends the walk with null, just as the last file does.
    if (!isValid() || !record || record->fileset != of(this)) return nullptr;
    return api::wrapped<VoFriend::constructReferenceFile>(fileBehind(record, false));
}
VoStatusCode VoReferenceFileSet::nextReferenceFileD(VoReferenceFile* file, bool topLevelOnly) const {
    if (!isValid()) return kFailure;
    const auto* record = recordOf<RefFile>(file);
    if (!record) return kInvalidArgument;
    // A file from another set and the end of the walk both give kFailure; in either case the
    // wrapper still stands on its old file.
    RefFile* const following = record->fileset == of(this) ? fileBehind(record, topLevelOnly) : nullptr;
    if (!following) return kFailure;
    VoFriend::setDataOf(file, following);
    return kSuccess;
}

VoStatusCode VoReferenceFileSet::addReferenceFile(VoReferenceFile* file) {
    if (!isValid()) return kFailure;
    auto* const record = recordOf<RefFile>(file);
    if (!record) return kInvalidArgument;
    // Instances are kept out of ordinary sets: a record with an original is refused, whichever set
    // it is in now.
    if (of(this)->isAlternative || record->original) return kFailure;
    return qxDMD::REF_put_file(*record, *of(this)) ? kSuccess : kFailure;
}
VoStatusCode VoReferenceFileSet::addReferenceFileToAlternative(VoReferenceFile* file) {
    if (!isValid()) return kFailure;
    auto* const record = recordOf<RefFile>(file);
    if (!record) return kInvalidArgument;
    if (!of(this)->isAlternative) return kFailure;
    // What enters the set is an instance, and the original behind it is how
    // removeReferenceFileFromAlternative() recognises it later.
    qxDMD::REF_put_instance(*record, *of(this));
    return kSuccess;
}
VoStatusCode VoReferenceFileSet::removeReferenceFileFromAlternative(VoReferenceFile* file) {
    if (!isValid()) return kFailure;
    auto* const record = recordOf<RefFile>(file);
    if (!record) return kInvalidArgument;
    // All three conditions matter because the next call removes the record itself. They limit it
    // to an instance in this very set, so passing the original file by mistake gives kFailure and
    // leaves that file alone.
    if (!of(this)->isAlternative || !record->original || record->fileset != of(this)) return kFailure;
    qxDMD::REF_remove_file(*record);
    return kSuccess;
}
