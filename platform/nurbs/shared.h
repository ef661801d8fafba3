// Kernel objects held by count: the last handle frees the object.
#pragma once
#include "base/counting.h"
#include "nurbs/build.h"

namespace qxZQ {

/// Owns one kernel object until it is taken out.
class ZQShared : public qx::ReferenceCount {
 public:
    explicit ZQShared(zq_ob* object) : m_object(object) {}
    ZQShared(const ZQShared&) = delete;
    ZQShared& operator=(const ZQShared&) = delete;
    ~ZQShared() override { zq_delete(&m_object); }

    zq_ob* get() const { return m_object; }
    /// The caller owns the object from here on; the holder is empty.
    zq_ob* release() { return std::exchange(m_object, nullptr); }
    bool isSurface() const { return zq_id_object(m_object) == static_cast<int>(ZqKind::Surface); }

 private:
    zq_ob* m_object;
};

/// A counted reference to a holder, or empty. It is never a holder of nothing when made from null.
template <class Object = zq_ob>
class ZQSharedHandle {
 public:
    ZQSharedHandle() = default;
    /// Takes the object over.
    explicit ZQSharedHandle(Object* object) : m_holder(object ? new ZQShared(object) : nullptr) {}
    /// One more handle on another one's object, which has to be of this kind.
    explicit ZQSharedHandle(qx::Reference<ZQShared> holder) : m_holder(std::move(holder)) {}

    Object* getZQ() const { return m_holder ? static_cast<Object*>(m_holder->get()) : nullptr; }
    Object* operator->() const { return getZQ(); }
    explicit operator bool() const { return getZQ() != nullptr; }
    /// Takes the object away from every handle on it.
    Object* release() { return m_holder ? static_cast<Object*>(m_holder->release()) : nullptr; }

    const qx::Reference<ZQShared>& holder() const { return m_holder; }
    friend bool operator==(const ZQSharedHandle&, const ZQSharedHandle&) = default;

 private:
    qx::Reference<ZQShared> m_holder;
};

inline ZQSharedHandle<zq_spline> copySpline(const zq_spline* spline) {
    return ZQSharedHandle<zq_spline>(zq_bs_copy(spline));
}

}  // namespace qxZQ
