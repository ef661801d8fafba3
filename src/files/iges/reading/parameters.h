// Fills in the fields of an entity from the numbers that a file has for it. What files leave out at the end is 0.
#pragma once
#include <algorithm>
#include <cmath>

#include "files/iges/entities.h"

namespace iges {

/// What one entity's parameters say, its type left out. A text counts as one number: its place among the texts, from 1 on.
struct ParameterValues {
    static constexpr size_t kPadding = 4;  ///< zeros that follow the numbers
    std::vector<double> numbers;
    std::vector<std::string> texts;
    size_t count() const { return numbers.size() - kPadding; }
};

class ParameterReader {
 public:
    explicit ParameterReader(const ParameterValues& values) : m_values(values) {}
    /// False once something made no sense, or there was more to come than the entity has.
    bool isGood() const { return m_isGood; }
    bool isAtEnd() const { return m_at >= m_values.count(); }
    /// More than zeros follows, and it isn't what every entity may end with: groups that it belongs to, and properties.
    bool hasSurplus() const {
        const Numbers all = Numbers(m_values.numbers).first(m_values.count());
        size_t at = std::min(m_at, all.size());
        const auto isZero = [](double value) { return value == 0; };
        for (int list = 0; list < 2 && at < all.size(); ++list) {
            const double count = all[at++];
            if (!(count >= 0 && count <= static_cast<double>(all.size() - at))) return true;
            for (const size_t end = at + static_cast<size_t>(count); at < end; ++at)
                if (std::fmod(all[at], 2) != 1) return true;  // no entity's number
        }
        return !std::ranges::all_of(all.subspan(at), isZero);
    }

    template <class... Fields>
    void operator()(Fields&... fields) {
        (get(fields), ...);
    }
    void many(Numbers& field, size_t count) { field = take(count); }
    template <class Value>
    void many(std::vector<Value>& field, size_t count) {
        fill(field, count);
    }
    template <class Value>
    void counted(std::vector<Value>& field) {
        fill(field, takeCount());
    }
    template <class Value, class Each>
    void counted(std::vector<Value>& field, Each each) {
        if (!resize(field, takeCount())) return;
        for (Value& value : field) {
            each(value);
            if (!m_isGood) return field.clear();
        }
    }
    void optional(Numbers& field, size_t count) {
        if (!isAtEnd()) many(field, count);
    }
    void others(Refs& groups, Refs& properties) {
        counted(groups);
        counted(properties);
    }

 private:
    Numbers take(size_t count) {
        const Numbers all(m_values.numbers);
        const size_t from = std::min(m_at, m_values.count()), left = m_values.count() - from;
        m_isGood &= count <= std::max(left, ParameterValues::kPadding);
        if (!m_isGood) return {};
        m_at += count;
        return all.subspan(from, count);
    }
    size_t takeCount() {
        int count = 0;
        get(count);
        m_isGood &= count >= 0;
        return m_isGood ? static_cast<size_t>(count) : 0;
    }
    template <class Value>
    bool resize(std::vector<Value>& field, size_t count) {
        field.clear();
        m_isGood &= count <= m_values.count() - std::min(m_at, m_values.count());
        if (m_isGood) field.resize(count);
        return m_isGood;
    }
    template <class Value>
    void fill(std::vector<Value>& field, size_t count) {
        if (!resize(field, count)) return;
        for (Value& value : field) get(value);
    }

    void get(double& field) {
        const Numbers one = take(1);
        field = one.empty() ? 0 : one[0];
    }
    void get(int& field) {
        double value = 0;
        get(value);
        constexpr double kMost = 1e9;
        m_isGood &= std::abs(value) <= kMost;
        field = m_isGood ? static_cast<int>(value) : 0;
    }
    void get(bool& field) {
        int value = 0;
        get(value);
        field = value != 0;
    }
    /// Files name an entity by the first of its two lines.
    void get(Ref& field) {
        int line = 0;
        get(line);
        field = line == 0 ? Ref::None : static_cast<Ref>(line > 0 && line % 2 ? line / 2 : kNowhere);
    }
    void get(std::string& field) {
        int place = 0;
        get(place);
        const auto& texts = m_values.texts;
        field = place > 0 && static_cast<size_t>(place) <= texts.size() ? texts[place - 1] : std::string();
    }

    static constexpr int kNowhere = 1'000'000'000;
    const ParameterValues& m_values;
    size_t m_at = 0;
    bool m_isGood = true;
};

}  // namespace iges
