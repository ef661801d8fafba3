// A record of one of several types, each with a list of its own, as one field of another record. It is copied, compared and
// stored as what it is.
#pragma once
#include <array>
#include <variant>

#include "base/fields.h"

template <class... Kinds>
class AR_OneOfSeveral {
 public:
    static constexpr int kNumKinds = sizeof...(Kinds);

    AR_OneOfSeveral() = default;
    AR_OneOfSeveral(const AR_OneOfSeveral& other) { *this = other; }
    AR_OneOfSeveral& operator=(const AR_OneOfSeveral& other) {
        if (this == &other) return *this;
        if (kind() != other.kind()) become(other.kind());
        visit([&](auto& record) {
            qx::copyFields(*other.template as<std::remove_reference_t<decltype(record)>>(), record);
        });
        return *this;
    }

    /// The place of its type in the list of types.
    int kind() const { return static_cast<int>(m_record.index()); }
    /// A fresh record of that type.
    void become(int kind) {
        using Put = void (*)(std::variant<Kinds...>&);
        static constexpr Put put[] = {[](std::variant<Kinds...>& to) { to.template emplace<Kinds>(); }...};
        m_kind = kind;
        put[kind](m_record);
    }

    /// Null when it is of another type.
    template <class Kind>
    Kind* as() {
        return std::get_if<Kind>(&m_record);
    }
    template <class Kind>
    const Kind* as() const {
        return std::get_if<Kind>(&m_record);
    }
    template <class Visit>
    void visit(Visit visit) {
        std::visit(visit, m_record);
    }
    template <class Visit>
    decltype(auto) visit(Visit visit) const {
        return std::visit(visit, m_record);
    }

    /// The kind comes first: a comparison that finds other kinds looks no further, and a file tells it in time.
    template <class Io>
    void fields(Io& io) {
        io("kind", m_kind, Range(0, kNumKinds - 1));
        if (m_kind != kind()) become(m_kind);
        visit([&](auto& record) { qx::walkFields(io, record); });
    }

 private:
    int32_t m_kind = 0;
    std::variant<Kinds...> m_record;
};
