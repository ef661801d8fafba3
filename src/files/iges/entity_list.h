// The entities that are made of one thing of the scene, as text, before it is known where in the file they will stand.
#pragma once
#include <algorithm>
#include <charconv>
#include <cmath>
#include <string>
#include <vector>

#include "files/iges/entities.h"
#include "files/translation/numbers.h"
#include "nurbs/fwd.h"

namespace iges {

/// Parameters, each with a comma behind it. Entities of the same list appear as their place behind an @, and texts begin with ".
class ParameterText {
 public:
    explicit ParameterText(int digits) : m_digits(digits) {}

    template <class... Values>
    void operator()(const Values&... values) {
        (put(values), ...);
    }
    // How many there are, the fields know themselves.
    template <class Values>
    void many(const Values& values, size_t) {
        for (const auto value : values) put(value);
    }
    void optional(Numbers values, size_t count) { many(values, count); }
    void others(const Refs&, const Refs&) {}
    template <class Values>
    void counted(const Values& values) {
        put(static_cast<int>(values.size()));
        many(values, values.size());
    }
    template <class Value, class Each>
    void counted(std::vector<Value>& values, Each each) {
        put(static_cast<int>(values.size()));
        for (Value& value : values) each(value);
    }
    const std::string& text() const { return m_text; }
    /// False once there was a number that is none.
    bool isFinite() const { return m_isFinite; }

    // A long text grows in memory that is there already, and ends in no more than it needs.
    void growIn(std::string& space) {
        m_text.swap(space);
        m_text.clear();
    }
    void settle(std::string& space) {
        m_text.swap(space);
        m_text = space;
    }

 private:
    void put(int value) {
        char number[16];
        finish(number, std::to_chars(number, number + sizeof number, value).ptr);
    }
    void put(bool value) { put(static_cast<int>(value)); }
    void put(double value) {
        char number[kLongestNumber + 1];
        if (!std::isfinite(value)) m_isFinite = false, value = 0;
        finish(number, DT_formatNumber(number, value, m_digits));
    }
    void put(Ref ref) {
        if (ref == Ref::None) return put(0);
        m_text += '@';
        put(static_cast<int>(ref));
    }
    void put(const std::string& text) { m_text += '"' + std::to_string(text.size()) + 'H' + text + ','; }
    void finish(char* number, char* end) {
        *end++ = ',';
        m_text.append(number, end);
    }

    std::string m_text;
    const int m_digits;
    bool m_isFinite = true;
};

/// How an entity belongs to others, as its status says it.
struct Role {
    int8_t subordinate = 0;  ///< 1 a part of another entity, 2 a member of a group, 3 both
    int8_t use = 0;          ///< 5 in the parameters of a surface
};
constexpr Role kPart{.subordinate = 1};
constexpr Role kPartInParameters{.subordinate = 1, .use = 5};

class EntityList {
    static constexpr size_t kLabel = 8;

 public:
    struct Entry {
        int16_t type, form;
        Role role;
        bool isBlank;
        Ref transformation;
        char label[kLabel + 1];
        size_t end;     ///< of its parameters
        int lines = 0;  ///< that they take
    };

    /// With so many decimals.
    explicit EntityList(int digits) : m_text(digits) {}

    std::string label;     ///< of the entities that follow; their kind's without one
    bool isBlank = false;  ///< they aren't shown

    template <class Entity>
    Ref add(Entity entity, Role role, Ref transformation = Ref::None) {
        m_text(static_cast<int>(Entity::kind.type));
        parameters(m_text, entity);
        const bool needsName = !role.subordinate && label.size() > kLabel;
        const bool isFirst = needsName && m_name == Ref::None;
        if (isFirst) m_name = static_cast<Ref>(m_entries.size() + 1);
        if (needsName) m_text(0, 1, m_name);  // it belongs to nothing, and has one property
        int16_t form = Entity::kind.form;
        if constexpr (requires { entity.form; }) form = entity.form;
        const Ref added =
            append({Entity::kind.type, form, role, isBlank, transformation, {}, m_text.text().size()},
                   Entity::kind.label);
        if (isFirst) add(Name{.text = asPlainLetters(label)}, kPart);
        return added;
    }
    /// One that stands for the thing by itself, also in the group that it lies in. None is passed by.
    void setMain(Ref ref) {
        if (ref != Ref::None) m_main.push_back(ref);
    }
    const std::vector<Ref>& main() const { return m_main; }
    /// Another entity holds them from now on.
    void leaveToGroup();

    const std::vector<Entry>& entries() const { return m_entries; }
    std::vector<Entry>& entries() { return m_entries; }
    const std::string& parameterText() const { return m_text.text(); }
    ParameterText& text() { return m_text; }
    bool isFinite() const { return m_text.isFinite(); }

    /// The largest coordinate that was written, without its sign.
    double extent() const { return m_extent; }
    void noteExtent(Numbers coordinates) {
        for (const double value : coordinates) m_extent = std::max(m_extent, std::abs(value));
    }

    // ---- Its place in the file

    int first = 0;                       ///< the number of the first entity
    int level = 0;                       ///< of all
    const EntityList* levels = nullptr;  ///< or the list that holds the entity with all their levels
    int numberOf(Ref ref) const { return ref == Ref::None ? 0 : first + 2 * static_cast<int>(ref); }

 private:
    Ref append(Entry entry, const char* kindLabel);
    static std::string asPlainLetters(std::string text);

    ParameterText m_text;
    std::vector<Entry> m_entries;
    std::vector<Ref> m_main;
    Ref m_name = Ref::None;  ///< the property with the whole label
    double m_extent = 0;
};

}  // namespace iges
