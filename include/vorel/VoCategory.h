// A named group of layers. A folder in it stands for all layers in the folder.
//
// Three categories find their layers themselves: "Uncategorized Layers", "Reference Layers" and "Selected Layers". They come
// with the first one that is made, and refuse changes of their members. Nothing here can be undone.
#pragma once
#include "vorel/VoObject.h"

class VOREL_API VoCategory : public VoObject {
 public:
    /// Stands for nothing yet.
    VoCategory();

    /// Names have up to 256 characters, and get a number when they are taken; null stands for "Category".
    VoStatusCode create(const char* name = nullptr);
    VoObjectType type() const override;
    VoObject* copyWrapper() const override;
    /// Its layers stay.
    VoStatusCode deleteObject() override;

    const char* name() const override;
    /// kFailure for a name that is too long.
    VoStatusCode setName(const char* name) override;
    const char* description() const;
    /// Up to 80 characters. kFailure for longer ones.
    VoStatusCode setDescription(const char* text);

    // Layers are named by their numbers, 1 to 65534.

    /// kFailure when the category holds the layer already, also with a folder.
    VoStatusCode addMember(int layer);
    VoStatusCode removeMember(int layer);
    int numberOfMembers() const;  ///< -1 for an invalid wrapper
    /// The first `count` of them, in ascending order.
    VoStatusCode members(int count, int* layers) const;

    bool isPicked() const;  ///< new ones are
    VoStatusCode pick(bool on);
};
