// Kinds that go along lines of curves, which users pick piece by piece, say which of their lists these are. What happens to such lines is seen
// to in one place: `fillets/parted_edges.h` and `fillets/meant_sides.h`.
#pragma once
#include <concepts>
#include <functional>
#include <optional>
#include <utility>
#include <vector>

#include "commands/inputs.h"

class BaseCommand;

/// A command's own list of curves that it goes along as one.
class PickedLine {
 public:
    virtual size_t size() const = 0;
    virtual MoContact& operator[](size_t i) const = 0;
    /// It goes along this one as well, in the way of a standing one.
    virtual void insert(size_t place, size_t standing, MoContact other) const = 0;
    virtual void erase(size_t i) const = 0;
    virtual void passResults(size_t from, size_t to) const = 0;

    /// The place of the first one that lies on the curve.
    std::optional<size_t> find(const MO_Curve_on_Surface* curve) const;

    std::vector<Input<MoContact>>* const plain;  ///< null where the list says more of each curve
    const bool hasResultsOfEach;
    const bool isBuiltOn;  ///< others have to find the results of each curve again: these wait with it

 protected:
    PickedLine(std::vector<Input<MoContact>>* plain, bool hasResultsOfEach, bool isBuiltOn)
        : plain(plain), hasResultsOfEach(hasResultsOfEach), isBuiltOn(isBuiltOn) {}
    ~PickedLine() = default;
};

/// Records that say more of a curve have two functions for this, and a third one if they have its results:
///
///     MoContact& contact();
///     CurveToOffset alongToo(MoContact other) const;  // what users have said of this one counts there as well
///     void takeResults(const CurveToOffset& former);
template <class Record>
class LineOf final : public PickedLine {
    static constexpr bool kIsPlain = std::same_as<Record, Input<MoContact>>;
    static constexpr bool kHasResults = requires(Record & its) { its.takeResults(its); };

 public:
    explicit LineOf(std::vector<Record>& records, bool isBuiltOn = false)
        : PickedLine(plainOf(records), kHasResults, isBuiltOn), m_records(records) {}

    size_t size() const override { return m_records.size(); }
    MoContact& operator[](size_t i) const override {
        if constexpr (kIsPlain)
            return m_records[i].value;
        else
            return m_records[i].contact();
    }
    void insert(size_t place, size_t standing, MoContact other) const override {
        if constexpr (kIsPlain)
            m_records.insert(m_records.begin() + place, std::move(other));
        else
            m_records.insert(m_records.begin() + place, m_records[standing].alongToo(std::move(other)));
    }
    void erase(size_t i) const override { m_records.erase(m_records.begin() + i); }
    void passResults(size_t from, size_t to) const override {
        if constexpr (kHasResults) m_records[to].takeResults(m_records[from]);
    }

 private:
    static std::vector<Input<MoContact>>* plainOf(std::vector<Record>& records) {
        if constexpr (kIsPlain)
            return &records;
        else
            return nullptr;
    }
    std::vector<Record>& m_records;
};

/// A kind that goes along such lines: `void eachLine(const VisitLine& visit) override { visit(LineOf(rail)); }`.
class GoesAlongLines {
 public:
    using VisitLine = std::function<void(const PickedLine&)>;
    virtual void eachLine(const VisitLine& visit) = 0;
    /// It makes one thing along each, as a pipe. Where a line has come apart, it can go along one part alone.
    virtual bool makesOneOfEachLine() const { return false; }
    /// It trims surfaces whose edges it goes along: these go with that.
    virtual bool trimsAlongLines() const { return false; }
    /// The surfaces that it goes between, which a body has whose place another one takes. Null where it has no list of them.
    virtual std::vector<Input<Dag_node*>>* surfacesBeside() { return nullptr; }

 protected:
    ~GoesAlongLines() = default;
};

/// None where the command goes along no lines.
void MO_each_picked_line(BaseCommand& object, const GoesAlongLines::VisitLine& visit);
