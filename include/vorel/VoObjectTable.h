// Data that a program attaches to objects of the model. All wrappers of an object find the same; once the object is
// deleted, none does.
#pragma once
#include <unordered_set>

#include "vorel/VoStatusCode.h"
#include "vorel/export.h"

class VoObject;

/// Answers as VoPtrTable does, and kInvalidWrapper for an invalid wrapper.
class VOREL_API VoObjectTable {
 public:
    VoObjectTable();
    ~VoObjectTable();
    VoObjectTable(const VoObjectTable&) = delete;
    VoObjectTable& operator=(const VoObjectTable&) = delete;

    VoStatusCode insert(const VoObject* object, void* value);
    VoStatusCode find(const VoObject* object) const;
    VoStatusCode find(const VoObject* object, void*& value) const;
    VoStatusCode remove(const VoObject* object);

 private:
    class Entry;
    std::unordered_set<Entry*> m_entries;  ///< owned
};
