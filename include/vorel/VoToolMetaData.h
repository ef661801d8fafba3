// What a tool has written down about a node: a list of texts, each with a label. VoDagNode::createToolMetaData makes it.
// It follows the node's copies and is stored with the node. Changes can't be undone.
//
// Operations answer kInvalidWrapper, -1 or null when the list is gone.
#pragma once
#include "vorel/VoObject.h"

class VOREL_API VoToolMetaData : public VoObject {
 public:
    /// Stands for nothing yet.
    VoToolMetaData();

    VoObjectType type() const override;
    VoObject* copyWrapper() const override;
    /// The list stays, and so does the wrapper: the list goes with its node.
    VoStatusCode deleteObject() override;

    // Labels are compared letter by letter. kInvalidArgument for null.

    /// Sets the text of that label. A new label goes to the end of the list.
    VoStatusCode add(const char* label, const char* value);
    /// The same, but for a new label nothing happens.
    VoStatusCode replace(const char* label, const char* value);
    /// Empties the list.
    VoStatusCode reset();

    int numItems() const;
    /// Valid until the list changes. Null where there is no such item.
    const char* itemLabel(int index) const;
    const char* itemValue(int index) const;
};
