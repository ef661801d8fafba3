// A curve that a command shortens, and can give back: `Changed<ShortenedCurve>`. Several commands may do so to one curve, each at an end of
// its own: what one cuts off still belongs to the curve for the others.
#pragma once
#include "commands/command.h"

class ShortenedCurve {
 public:
    MoContact whose;  ///< places run its way

    /// Before each run. A curve that its user has given another shape is a whole one from then on. What is drawn over another range has the
    /// place at the same share of it.
    void takeOver(double* place = nullptr);
    /// All of it. Contacts on surfaces have a whole curve, too, which can't be shortened.
    ZqOwned<zq_spline> inWorld() const;
    /// False, and no change, where nothing would be left. A closed curve has no ends: what leads from the place to its corner goes.
    bool shorten(double t, bool keepsStart, std::optional<double> corner = {});
    bool canShorten(double t, bool keepsStart, std::optional<double> corner = {}) const;
    /// An outline drawn as one curve has both of its ends in one corner.
    bool isSameAs(const ShortenedCurve& other) const;
    /// Of that curve, once it is cut in both places. Else there are two parts left, or none.
    bool leavesOnePart(double t, bool keepsStart, const ShortenedCurve& other, double otherT,
                       bool otherKeepsStart) const;
    const zq_spline* whole() const { return m_whole.get(); }
    /// It gets the end back that was cut off.
    void restore();
    bool isChanged() const { return static_cast<bool>(m_trimmed); }
    void follow(const NewParameters& now);

    template <class Io>
    void fields(Io& io) {
        io("whole", m_whole);
        io("trimmed", m_trimmed);
        io("cut", m_cut);
    }
    bool operator==(const ShortenedCurve&) const = default;

 private:
    ZqOwned<zq_spline> partOf(double t, bool keepsStart, std::optional<double> corner) const;
    ZqOwned<zq_spline> partOfRing(double t, bool keepsStart, double corner) const;
    void turn(double& t, bool& keepsStart, std::optional<double>& corner) const;

    OwnShape<zq_spline> m_whole;    ///< in the node's space
    OwnShape<zq_spline> m_trimmed;  ///< as the last run left it
    int32_t m_cut = 0;              ///< the end that is missing: -1 the start, 1 the other one
};
