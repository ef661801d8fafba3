// Data that a program attaches to objects of the model. All wrappers of an object find the same; once the object is
// deleted, none does.
#pragma once
#include <climits>
#include <cstddef>
#include <unordered_map>
#include <vector>

#include "vorel/VoHashKey.h"
#include "vorel/VoStatusCode.h"

class VoObject;

/// Answers as VoPtrTable does, and kInvalidWrapper for an invalid wrapper.
class VOREL_API VoObjectTable {
 public:
    VoStatusCode insert(const VoObject* object, void* value);
    VoStatusCode find(const VoObject* object) const;
    VoStatusCode find(const VoObject* object, void*& value) const;
    VoStatusCode remove(const VoObject* object);

 private:
    struct Hash {
        size_t operator()(const VoHashKey& key) const { return key.hash(INT_MAX); }
    };
    std::unordered_map<VoHashKey, std::vector<void*>, Hash> m_values;  ///< the newest last
};
