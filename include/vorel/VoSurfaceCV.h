// A control vertex of a surface. It stays the same one through changes of the surface that keep it.
//
// Positions are x, y, z and the weight w; x, y and z are already multiplied by w. Operations answer kInvalidWrapper, null
// or -1 when the vertex is gone, and kFailure where they need a node and the surface has none. Changes can be undone.
#pragma once
#include <type_traits>

#include "vorel/VoAnimatable.h"
#include "vorel/VoClusterable.h"
#include "vorel/VoObject.h"
#include "vorel/VoPickable.h"
#include "vorel/VoSettable.h"

struct Spline_surface;
struct zq_snode;
class VoIterator;
class VoTM;

class VOREL_API VoSurfaceCV : public VoObject,
                              public VoClusterable,
                              public VoAnimatable,
                              public VoSettable,
                              public VoPickable {
 public:
    ~VoSurfaceCV() override;

    VoObjectType type() const override;
    VoObject* copyWrapper() const override;

    /// A new wrapper of the surface, for the caller to delete.
    VoSurface* surface() const;

    // ---- The others. Where a direction is periodic, the walk ends where the vertices repeat. New wrappers are the caller's.

    /// Counted from 0.
    int uIndex() const;
    int vIndex() const;
    /// Null at the end or start.
    VoSurfaceCV* nextInU() const;
    VoSurfaceCV* nextInV() const;
    VoSurfaceCV* prevInU() const;
    VoSurfaceCV* prevInV() const;
    /// Let this wrapper stand for that vertex instead. kFailure, and no change, where there is none.
    VoStatusCode nextInUD();
    VoStatusCode nextInVD();
    VoStatusCode prevInUD();
    VoStatusCode prevInVD();
    /// From this vertex to the end of its row or column. `result` is what the iterator answered last.
    VoStatusCode applyIteratorToCVsInU(VoIterator* iterator, int& result) const;
    VoStatusCode applyIteratorToCVsInV(VoIterator* iterator, int& result) const;

    // ---- Position

    /// Always 1 for a vertex that there is.
    int multiplicityInU() const;
    int multiplicityInV() const;
    /// kInvalidArgument for anything but 1.
    VoStatusCode setMultiplicity(int u, int v);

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

    /// Off: what depends on the surface waits until this wrapper's updates are on again.
    VoStatusCode doUpdates(bool on);

 protected:
    friend class VoFriend;
    explicit VoSurfaceCV(Spline_surface* surface);

 private:
    bool extractType(int& kind, void*& record, void*& parent) const override;
    zq_snode* neighbour(int alongU, int alongV) const;
    VoStatusCode step(int alongU, int alongV);
    VoStatusCode walk(VoIterator* iterator, int& result, int alongU, int alongV) const;

    Spline_surface* m_parent;
    bool m_immediate = true;
    bool m_pending = false;
};
