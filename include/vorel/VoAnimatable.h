// What can be animated: nodes, control vertices, cameras, lights ... An object has numbered fields, and a channel can drive
// each of them.
#pragma once
#include "vorel/VoStatusCode.h"
#include "vorel/export.h"

class VoChannel;
class VoIterator;
class VoList;

class VOREL_API VoAnimatable {
 public:
    virtual ~VoAnimatable();

    // New wrappers, for the caller to delete; null when there is none.

    VoChannel* firstChannel() const;
    VoChannel* nextChannel(const VoChannel* channel) const;
    VoChannel* prevChannel(const VoChannel* channel) const;
    /// The one that drives a field. Of nodes, 0 to 2 are the translation, 3 to 5 the rotation, 6 to 8 the scale and 9 the
    /// visibility; of control vertices, 0 to 2 are the place and 3 is the weight. VoCameraFields, VoLightFields and VoShadingFields
    /// name those of others.
    VoChannel* findChannel(int field) const;
    /// Lets the wrapper stand for its neighbour. kFailure at the end.
    VoStatusCode nextChannelD(VoChannel* channel) const;
    VoStatusCode prevChannelD(VoChannel* channel) const;
    /// `result` is the iterator's last answer. kFailure when nothing moves the object.
    VoStatusCode applyIteratorToChannels(VoIterator* iterator, int& result) const;

    /// What a field holds now, whatever drives it. 0 for fields that there aren't.
    double sampleChannel(int field) const;
    /// All channels of the object go, and the actions that nothing else needs.
    VoStatusCode deleteAnimation();

    // Which fields count when animation is looked at, set or copied: "X Translate" and so on. All objects of a kind share the global
    // switches. The local ones are the object's own once one of them was set; until then, those of its kind. kNotFound for
    // names that there aren't.

    /// New lists of VoParamItem, for the caller to delete.
    VoList* globalParamList() const;
    VoList* localParamList() const;
    VoStatusCode globalParam(const char* name, bool& value) const;
    VoStatusCode localParam(const char* name, bool& value) const;
    VoStatusCode setGlobalParam(const char* name, bool value);
    VoStatusCode setLocalParam(const char* name, bool value);

 protected:
    VoAnimatable() = default;

 private:
    friend class VoFriend;
    VoList* paramList(bool isLocal) const;
    /// The kind number of picked items, the record and its parent; false for an object that there isn't any more.
    virtual bool extractType(int& kind, void*& record, void*& parent) const;
};
