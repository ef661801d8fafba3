// Four numbers that name an object for good: they are stored with it.
#pragma once
#include "vorel/export.h"

class VOREL_API VoPersistentID {
 public:
    /// -1 four times: the identifier of nothing.
    VoPersistentID() : VoPersistentID(-1, -1, -1, -1) {}
    VoPersistentID(int a, int b, int c, int d) : m_words{a, b, c, d} {}
    VoPersistentID(const VoPersistentID&) = default;
    VoPersistentID& operator=(const VoPersistentID&) = default;
    virtual ~VoPersistentID();

    bool operator==(const VoPersistentID& other) const;
    void id(int& a, int& b, int& c, int& d) const;

 private:
    int m_words[4];
};
