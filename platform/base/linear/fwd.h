// Names of the linear algebra, for headers that only mention them.
#pragma once

namespace qxLinear {

// Incomplete here: pointers, references and function declarations can use these names, but a
// member held by value or a call on one needs the header that defines the type.
template <class T, int N>
class BasicPoint;
template <class T, int N>
class BasicVector;
template <class T>
class BasicNormal;
template <class T>
class BasicAffineMatrix;

using Point = BasicPoint<double, 3>;
using Vector = BasicVector<double, 3>;
using Normal = BasicNormal<double>;
using Point2 = BasicPoint<double, 2>;
using Vector2 = BasicVector<double, 2>;
using AffineMatrix = BasicAffineMatrix<double>;

using PointFlt = BasicPoint<float, 3>;
using VectorFlt = BasicVector<float, 3>;
using NormalFlt = BasicNormal<float>;
using AffineMatrixFlt = BasicAffineMatrix<float>;

class HPoint;
class ProjMatrix;

class Line;
class ParamLine;
class Plane;
class ParamPlane;

class Range1d;
// The aliases below may name ranges of points still incomplete, since an alias instantiates
// nothing.
template <class P>
class BoxRange;
using Range2d = BoxRange<Point2>;
using Range3d = BoxRange<Point>;

}  // namespace qxLinear
