// The equations behind least_squares.h: which coordinates of control points are free, what hard conditions make of the
// others, and the soft conditions on those that are left.
#pragma once
#include <span>
#include <vector>

#include "nurbs/records.h"

namespace nurbs {

/// Unknown coordinates and symbols, each times a number, and a constant.
struct LinearForm {
    std::vector<std::pair<int, double>> terms;
    double constant = 0;
};

/// A control point's part in a derivative of its object.
struct PointShare {
    int point;
    double share;
};

class BendingModel {
 public:
    explicit BendingModel(std::span<zq_ob* const> objects);

    struct Object {
        zq_ob* record;
        zq_spline* spline;    ///< one of the two
        zq_surface* surface;  ///< is null
        int dim, stride, countU, countV;
        int first;  ///< the number of its first coordinate
        double* cv(int point) const;
    };
    std::vector<Object> objects;

    static constexpr int kSymbols = 1 << 28;  ///< where the numbers of symbols begin
    static constexpr int kSymbolSize = 4;

    int coordinate(const Object& object, int point, int c) const {
        return object.first + point * object.dim + c;
    }
    /// What each control point adds to a derivative. Empty when there is none.
    std::vector<PointShare> shares(const Object& object, double u, double v, int du, int dv) const;

    // The first phase
    bool isClosed() const { return m_closed; }
    void hold(const Object& object, int point, bool held);
    void tie(const Object& object, int point, int other) { m_ties.push_back({&object, point, other}); }
    bool close();  ///< false when nothing is free

    // The second one. Forms have to be zero.
    enum class Met { Yes, Dependent };
    /// A form of which others leave less than this share has been answered by them: dividing by what is left would spoil them all.
    Met require(LinearForm form, double least = 1e-6);
    void prefer(LinearForm form, double weight);
    /// Notes that a symbol occurs, and what it is while nobody sets it.
    void introduce(int symbol, int c, double value);

    /// The values of free coordinates: a constant column, then one for each coordinate of a symbol. False without solution.
    bool solve(std::vector<double>& solution, std::vector<int>& symbols) const;
    /// Moves the objects. The values are 1, and the symbols' coordinates.
    void apply(const std::vector<double>& solution, const std::vector<int>& symbols,
               const std::vector<double>& values) const;

    double present(int coordinate) const { return m_present[coordinate]; }
    double symbolStart(int symbol) const;

 private:
    struct Tie {
        const Object* object;
        int point, other;
    };
    /// In terms of what is free alone.
    LinearForm reduced(const LinearForm& form) const;

    bool m_closed = false;
    std::vector<double> m_present;
    std::vector<char> m_held;
    std::vector<Tie> m_ties;
    std::vector<int> m_solved;  ///< for each coordinate which form stands for it, or -1
    std::vector<std::pair<int, LinearForm>> m_forms;
    struct Preference {
        LinearForm form;
        double weight;
    };
    std::vector<Preference> m_preferences;
    std::vector<std::pair<int, double>> m_symbols;
};

}  // namespace nurbs
