// Moving the knot of one edit point. Neighbours that it reaches become one knot with it.
#pragma once
#include "nurbs/records.h"

namespace api {

class KnotMove {
 public:
    KnotMove(const zq_spline& spline, int editPoint, double t);

    /// Why it can't be made; 0 when it can.
    int error() const { return m_error; }
    /// On the spline that it was planned for, or a copy.
    void make(zq_spline& spline) const;

 private:
    int plan(const zq_spline& spline, int editPoint);

    int m_place;
    double m_t;
    int m_error;
};

}  // namespace api
