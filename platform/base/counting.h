// Intrusive reference counting: the object carries its count, a Reference holds one of it.
#pragma once
#include <atomic>
#include <cstdint>
#include <utility>

namespace qx {

// Shares one object among several owners, also across threads. The count starts at 0, and each
// Reference that takes a pointer or copies another adds one; a move hands its share over. Whoever
// brings the count back to 0 deletes the object, so it has to come from `new`.
class ReferenceCount {
 public:
    ReferenceCount() = default;
    // The copy is another object that nobody holds yet, so it starts at 0 whatever the source's
    // count is.
    ReferenceCount(const ReferenceCount&) {}
    ReferenceCount& operator=(const ReferenceCount&) { return *this; }
    virtual ~ReferenceCount() = default;

    void ref() const { m_count.fetch_add(1, std::memory_order_relaxed); }
    /// Deletes the object with its last reference.
    void unref() const {
        // `fetch_sub` answers the count before: 1 means that this was the last.
        if (m_count.fetch_sub(1, std::memory_order_acq_rel) == 1) delete this;
    }
    int32_t refCount() const { return m_count.load(std::memory_order_relaxed); }

 private:
    mutable std::atomic<int32_t> m_count{0};
};

template <class T>
class Reference {
 public:
    Reference() = default;
    Reference(T* object) : m_object(object) { hold(); }
    Reference(const Reference& other) : m_object(other.m_object) { hold(); }
    Reference(Reference&& other) noexcept : m_object(std::exchange(other.m_object, nullptr)) {}
    template <class U>
    Reference(const Reference<U>& other) : m_object(other.get()) {
        hold();
    }
    ~Reference() { drop(); }

    // The parameter already holds its object, so self-assignment can't delete it; the former
    // object is dropped with `other`.
    Reference& operator=(Reference other) noexcept {
        std::swap(m_object, other.m_object);
        return *this;
    }

    T* get() const { return m_object; }
    T* operator->() const { return m_object; }
    T& operator*() const { return *m_object; }
    explicit operator bool() const { return m_object != nullptr; }
    void clear() { *this = Reference(); }

    friend bool operator==(const Reference& a, const Reference& b) { return a.m_object == b.m_object; }

 private:
    void hold() {
        if (m_object) m_object->ref();
    }
    void drop() {
        if (m_object) m_object->unref();
    }

    T* m_object = nullptr;
};

}  // namespace qx
