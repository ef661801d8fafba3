// What can be filed under a key, so that it is found when the record behind the key is deleted.
#pragma once
#include "vorel/VoHashKey.h"
#include "vorel/VoLinkItem.h"

class VoDictionary;

class VOREL_API VoHashable : public VoLinkItem {
 public:
    ~VoHashable() override;

 protected:
    VoHashable();

    /// The key names a record, and the record belongs to the current universe.
    bool isValid() const;
    const VoHashKey& key() const { return m_key; }

    /// File the object anew, in the current universe. Answer 1, or 0 when there is no universe.
    int setData(const VoHashKey& key);
    int setData(const void* record) { return setData(VoHashKey(record)); }
    int setData(const void* record, int index) { return setData(VoHashKey(record, index)); }
    int setData(const void* record, const void* second) { return setData(VoHashKey(record, second)); }
    int setData(const void* record, const void* second, int index) {
        return setData(VoHashKey(record, second, index));
    }
    /// Leaves the object standing for nothing.
    int invalidate();

    /// The next one in the same list.
    VoHashable* getNext() const { return static_cast<VoHashable*>(next()); }

 private:
    friend class VoDictionary;
    friend class VoFriend;

    VoHashKey m_key;
    VoDictionary* m_dictionary = nullptr;  ///< set exactly while the key isn't empty
};
