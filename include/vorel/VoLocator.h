// Locators: what users put onto a scene to measure by, and texts that point at something. They aren't nodes; they rest on construction
// points, curves and surfaces, follow these and go with them.
//
// Operations answer kInvalidWrapper, null or false when the locator is gone. That it is deleted, and its layer, can be undone; nothing
// else can.
#pragma once
#include "vorel/VoObject.h"

class VOREL_API VoLocator : public VoObject {
 public:
    ~VoLocator() override;

    const char* name() const override;
    /// kNameMadeUnique when another object of the scene has the name: this one gets a similar one. kFailure for null, and for the
    /// name that it has already.
    VoStatusCode setName(const char* name) override;
    /// The wrapper stands for nothing afterwards.
    VoStatusCode deleteObject() override;

    /// By itself, with its layer, or with something that it rests on. Points on a hidden layer hide nothing but themselves.
    bool invisible() const;
    VoStatusCode setInvisible(bool on);
    VoLayer* layer() const;
    VoStatusCode setLayer(const VoLayer* layer);
    /// Whether a node that it rests on can't be picked: as a template, or with its layer.
    VoStatusCode templated(bool& templated) const;

    VoStatusCode isPicked(bool& picked) const;
    VoStatusCode pick();
    VoStatusCode unpick();

 protected:
    VoLocator();

 private:
    friend class VoFriend;
};

/// How locators are labelled.
class VOREL_API VoLocatorExt {
 public:
    VoLocatorExt() = delete;

    /// What is written instead of the value that was measured. Null when nobody has said.
    static const char* label(const VoLocator* locator);
    /// kFailure for null.
    static VoStatusCode setLabel(VoLocator* locator, const char* text);
    /// kFailure for one that is written as large as all.
    static VoStatusCode getCustomFontSize(const VoLocator* locator, int& size);
    /// kInvalidArgument for sizes that nobody could read.
    static VoStatusCode setCustomFontSize(VoLocator* locator, int size);
    static VoStatusCode getUuid(const VoLocator* locator, unsigned int (&uuid)[4]);

    /// The offset of the label, as long in the world. Other ones are pixels.
    static VoStatusCode setWorldSpaceOffset(VoAngleLocator* locator, double offset);
    static VoStatusCode setWorldSpaceOffset(VoDistanceLocator* locator, double offset);
};
