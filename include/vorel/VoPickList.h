// What is selected in the model: picked objects, and at the end the shader, texture or light that is picked in the list of those.
//
//     for (auto status = VoPickList::firstPickItem(); status == kSuccess; status = VoPickList::nextPickItem()) {
//         const std::unique_ptr<VoObject> object(VoPickList::getObject());
//         ...
//     }
//
// Objects are picked and unpicked by themselves: see VoPickable.
#pragma once
#include "vorel/VoStatusCode.h"
#include "vorel/export.h"

class VoDagNode;
class VoIterator;
class VoIteratorWithParent;
class VoObject;
class VoUserPickList;

class VOREL_API VoPickList {
 public:
    VoPickList() = delete;

    /// `result` is the iterator's last answer, and stays as it is when nothing is picked. The iterator may pick and unpick.
    /// When it clears the list the walk ends.
    static VoStatusCode applyIteratorToItems(VoIterator* iterator, int& result);
    static VoStatusCode applyIteratorToItems(VoIteratorWithParent* iterator, int& result);

    // ---- One place in the list, which all of a program shares. kFailure behind the last object and before the first one. Where
    // the object there is unpicked, the place is between its neighbours, and next and prev go on to them.

    static VoStatusCode firstPickItem();
    /// kInvalidWrapper when there is no place to go on from: past the end, or when the list has been cleared.
    static VoStatusCode nextPickItem();
    static VoStatusCode prevPickItem();
    /// There is an object at the place.
    static bool isValid();
    /// New wrappers, for the caller to delete. Null when there is none.
    static VoObject* getObject();
    /// The node that the object belongs to; of a node, its group.
    static VoDagNode* getParentOfObject();

    // ---- Changes. They end the place.

    static VoStatusCode clearPickList();
    /// Picks the nodes and cameras with a name like the pattern and unpicks those of them that were picked; where there are
    /// none, it does so with construction entities, and then with sets as a whole. "*" stands for any text, "?" for any
    /// character, "[a-z]" for one of these and "[!a-z]" for another one. kFailure when nothing has such a name.
    static VoStatusCode pickByName(const char* pattern);
    /// Puts a list on top, for a tool to work on: a copy, or an empty one. kFailure when there are too many.
    static VoStatusCode pushPickList(bool copy);
    /// What was picked before is there again; nothing, where no list was pushed.
    static VoStatusCode popPickList();

    // ---- Which kinds of things may be picked, by bits. Setting none changes nothing.

    static VoStatusCode getPickMask(int& mask);
    static VoStatusCode setPickMask(int mask);

    // ---- Picks on a screen need one: always kFailure.

    static VoStatusCode pickFromScreen(short x, short y);
    static VoStatusCode pickAreaFromScreen(short x1, short y1, short x2, short y2);
    static VoStatusCode pickChainFromScreen(short x, short y);
    static VoStatusCode pickChainAreaFromScreen(short x1, short y1, short x2, short y2);
    static VoStatusCode asynchronousPick(VoUserPickList& list);
};
