// A control vertex of a curve. It stays the same one through changes of the curve that keep it.
//
// Positions are x, y, z and the weight w; x, y and z are already multiplied by w. Operations answer kInvalidWrapper, null
// or -1 when the vertex is gone, and kFailure (null, -1) where they need a node and the curve has none. Changes can be
// undone.
#pragma once
#include <type_traits>

#include "vorel/VoAnimatable.h"
#include "vorel/VoClusterable.h"
#include "vorel/VoObject.h"
#include "vorel/VoPickable.h"
#include "vorel/VoSettable.h"

struct Spline_surface;
class VoTM;

class VOREL_API VoCurveCV : public VoObject,
                            public VoClusterable,
                            public VoAnimatable,
                            public VoSettable,
                            public VoPickable {
 public:
    ~VoCurveCV() override;

    VoObjectType type() const override;
    VoObject* copyWrapper() const override;

    /// A new wrapper of the curve, for the caller to delete.
    VoCurve* curve() const;

    // ---- The others. On a periodic curve the walk ends where the vertices repeat. New wrappers are the caller's.

    /// Counted from 0. Needs a node.
    int index() const;
    /// Null at the end. Needs a node.
    VoCurveCV* next() const;
    VoCurveCV* prev() const;
    /// Let this wrapper stand for the next (previous) vertex instead. kFailure, and no change, at the end (start).
    VoStatusCode nextD();
    VoStatusCode prevD();

    // ---- Position

    /// Always 1 for a vertex that there is.
    int multiplicity() const;
    /// kFailure for anything but 1.
    VoStatusCode setMultiplicity(int multiplicity);

    /// Needs a node.
    VoStatusCode worldPosition(double& x, double& y, double& z, double& w) const;
    /// Through a matrix of the caller's.
    VoStatusCode affectedPosition(const VoTM& tm, double& x, double& y, double& z, double& w) const;
    /// In the node's own space, before clusters move it.
    VoStatusCode unaffectedPosition(double& x, double& y, double& z, double& w) const;

    // These need a node.
    VoStatusCode setUnaffectedPosition(double x, double y, double z, double w);
    /// A point of the world, or of the node's own space without `includeWorld`.
    VoStatusCode setWorldPosition(double x, double y, double z, bool includeWorld);
    /// Weights go before `includeWorld`, never in its place.
    template <class Number, std::enable_if_t<std::is_floating_point_v<Number>, int> = 0>
    VoStatusCode setWorldPosition(double x, double y, double z, Number includeWorld) = delete;
    VoStatusCode setWorldPosition(double x, double y, double z, double w, bool includeWorld);
    /// A point of the space that the matrix leads to from the node's own. kFailure for a matrix without an inverse.
    VoStatusCode setWorldPosition(double x, double y, double z, const VoTM& tm);
    VoStatusCode setWorldPosition(double x, double y, double z, double w, const VoTM& tm);

    // ---- A program's own data on the vertex, under a number of its choice. The bytes stay the program's: the vertex keeps
    // their address and size. None of this can be undone.

    /// kFailure, with 0 and null, when there are none.
    VoStatusCode blindData(int userType, long& size, const char*& data) const;
    /// A size below 1 removes them.
    VoStatusCode setBlindData(int userType, long size, const char* data);
    /// kFailure when there are none.
    VoStatusCode removeBlindData(int userType);

    /// Off: what depends on the curve waits until this wrapper's updates are on again.
    VoStatusCode doUpdates(bool on);

 protected:
    friend class VoFriend;
    explicit VoCurveCV(Spline_surface* curve);

 private:
    bool extractType(int& kind, void*& record, void*& parent) const override;
    VoStatusCode move(const double position[4], bool beforeClusters);

    Spline_surface* m_parent;
    bool m_immediate = true;
    bool m_pending = false;
};
