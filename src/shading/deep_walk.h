// Goes through a record with its textures, and theirs, for somebody who looks for one kind of thing:
//
//     Ir_walk_deep(entry, [&](AR_ObjectImage& image) { ... });
//
// What the function can be called with it gets, with what the row says about it. Everything else is looked into.
#pragma once
#include <type_traits>
#include <vector>

#include "shading/records.h"

template <class Visit>
class AR_DeepWalk {
 public:
    explicit AR_DeepWalk(Visit& visit) : m_visit(visit) {}

    template <class T, class... Abouts>
    void operator()(qx::FieldName name, T& value, const Abouts&... abouts) {
        if constexpr (!qx::isByHand<Abouts...>)
            if (qx::Field(name, abouts...).stored)
                offer(value, abouts...);  // a second row would come by twice
    }

 private:
    template <class T, class... Abouts>
    void offer(T& value, const Abouts&... abouts) {
        if constexpr (std::is_invocable_v<Visit&, T&, const Abouts&...>)
            m_visit(value, abouts...);
        else
            enter(value);
    }
    void enter(AR_OwnedTexture& texture) {
        if (texture) qx::walkFields(*this, *texture.get());
    }
    void enter(AR_ObjectImages& images) { enter(images.list()); }
    template <class T>
    void enter(std::vector<T>& records) {
        for (T& record : records) offer(record);
    }
    template <class T>
    void enter(T& value) {
        if constexpr (qx::Described<T>) qx::walkFields(*this, value);
    }

    Visit& m_visit;
};

template <class Visit>
void Ir_walk_deep(const IR_ShaderEntry* entry, Visit visit) {
    AR_DeepWalk<Visit> walk(visit);
    Ir_visit_record(entry, [&](auto& record) { qx::walkFields(walk, record); });
}
