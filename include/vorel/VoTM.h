// A transformation matrix. Points are rows and multiply from the left, so that in a product A * B, A acts first; the
// translation is the last row. Angles are radians, except for those of decompose().
#pragma once
#include "vorel/VoStatusCode.h"
#include "vorel/export.h"

class VOREL_API VoTM {
 public:
    /// The elements aren't set.
    VoTM() {}
    VoTM(const double matrix[4][4]);
    /// Zero outside the diagonal.
    VoTM(double d0, double d1, double d2, double d3);

    /// Every element gets the value.
    VoTM& operator=(double value);

    /// kInvalidArgument for null.
    VoStatusCode getTM(double matrix[4][4]) const;
    /// kFailure for null.
    VoStatusCode setTM(const double matrix[4][4]);

    double* operator[](int row) { return m_rows[row]; }
    const double* operator[](int row) const { return m_rows[row]; }

    static VoTM identity();
    static VoTM zero();
    static VoTM diagonal(double d0, double d1, double d2, double d3);
    static VoTM scale(double factor);
    static VoTM scale_nonp(double x, double y, double z);
    static VoTM translate(double x, double y, double z);
    // About an axis: y turns towards z, z towards x, x towards y.
    static VoTM rotateX(double angle);
    static VoTM rotateY(double angle);
    static VoTM rotateZ(double angle);
    /// About any axis through the origin, the other way round than the three above: rotate(0, 0, 1, a) is rotateZ(-a).
    static VoTM rotate(double x, double y, double z, double angle);

    VoTM operator*(const VoTM& next) const;
    VoTM operator*(double factor) const;
    VoTM operator+(const VoTM& other) const;
    VoTM operator-(const VoTM& other) const;
    VoTM& operator*=(const VoTM& next);
    VoTM& operator*=(double factor);
    VoTM& operator+=(const VoTM& other);
    VoTM& operator-=(const VoTM& other);
    /// Exactly, element by element.
    bool operator==(const VoTM& other) const;
    bool operator!=(const VoTM& other) const { return !(*this == other); }

    /// All zero when there is none.
    VoTM inverse() const;
    VoTM transpose() const;
    /// Into translation, scale, rotation about x, y and z in degrees, and shear (xy, xz, yz). kInvalidArgument for null.
    /// kFailure for a matrix that presses space flat, unless that is a scale of 0 along an axis.
    VoStatusCode decompose(double translation[3], double scale[3], double rotation[3], double shear[3]) const;

    // Each changes what it is given. Nothing is divided by the weight w.
    VoStatusCode transPoint(double& x, double& y, double& z, double& w) const;
    VoStatusCode transPoint(double& x, double& y, double& z) const;
    /// kInvalidArgument for null. Both may be the same.
    VoStatusCode transPoint(const double in[4], double out[4]) const;
    VoStatusCode transPoint(double point[4]) const;
    /// Without the translation.
    VoStatusCode transVector(double& x, double& y, double& z) const;
    /// Keeps a normal perpendicular to its surface; its length changes. kFailure, and no change, without an inverse.
    VoStatusCode transNormal(double& x, double& y, double& z) const;

 private:
    friend class VoFriend;

    double m_rows[4][4];
};
