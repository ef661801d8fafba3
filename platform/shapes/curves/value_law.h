// How a value varies along curves: the radius of a fillet, the angle of a flange, the distance of an offset.
#pragma once
#include <vector>

#include "base/signals.h"
#include "nurbs/build.h"

class MO_ValueLaw {
 public:
    struct Sample {
        double parameter = 0, value = 0;
        bool operator==(const Sample&) const = default;
        template <class Io>
        void fields(Io& io) {
            io("parameter", parameter);
            io("value", value);
        }
    };

    MO_ValueLaw() = default;
    /// Copies have connections of their own.
    MO_ValueLaw(const MO_ValueLaw& other);
    MO_ValueLaw& operator=(const MO_ValueLaw& other);

    /// In the order in which they were added. Who edits them in place sets `isModified`.
    std::vector<Sample> samples;
    template <class Io>
    void fields(Io& io) {
        io("samples", samples);
    }
    void add(double parameter, double value);
    void clear();

    Sample* find(double parameter);  ///< null when there is none within a thousand-millionth
    double maxValue() const;         ///< 0 without samples
    std::vector<Sample> sorted() const;

    /// The same on a ring that goes from 0 to 1, where the last sample runs on into the first one, wherever they are.
    MO_ValueLaw onRing() const;

    /// Makes the function anew: of dimension 1, with continuous curvature, through all samples. Between two of them it
    /// doesn't leave their range. The law keeps it; null without samples. On `closed` curves the last sample runs on into
    /// the first.
    const zq_spline* buildSpline(bool closed);
    const zq_spline* spline() const { return m_spline.get(); }

    bool isModified = false;        ///< set by edits; who has taken them into account clears it
    qxRTB::Signal<bool> onChanged;  ///< for tools to send when they have edited the law

 private:
    ZqOwned<zq_spline> m_spline;
};
