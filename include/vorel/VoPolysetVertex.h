// A vertex of a polyset, with what it shows there. It stays the same one when others are deleted.
//
// Operations answer kInvalidWrapper, null or -1 when the vertex is gone. Changes can't be undone.
// VoPolyset::deleteVertex deletes one; deleteObject only lets go of it.
#pragma once
#include <type_traits>

#include "vorel/VoAnimatable.h"
#include "vorel/VoClusterable.h"
#include "vorel/VoObject.h"
#include "vorel/VoPickable.h"
#include "vorel/VoSettable.h"

struct Dag_node;
class VoTM;

class VOREL_API VoPolysetVertex : public VoObject,
                                  public VoClusterable,
                                  public VoAnimatable,
                                  public VoSettable,
                                  public VoPickable {
 public:
    /// Stands for nothing yet; VoPolyset::vertexD changes that.
    VoPolysetVertex();
    ~VoPolysetVertex() override;

    VoObjectType type() const override;
    VoObject* copyWrapper() const override;

    /// A new wrapper, for the caller to delete.
    VoPolyset* polyset() const;
    /// Its number in the polyset.
    int index() const;

    // ---- Position. Changes need a node, kFailure without.

    VoStatusCode worldPosition(double& x, double& y, double& z) const;
    /// Seen through a matrix.
    VoStatusCode affectedPosition(const VoTM& tm, double& x, double& y, double& z) const;
    /// In the node's own space.
    VoStatusCode unaffectedPosition(double& x, double& y, double& z) const;

    VoStatusCode setUnaffectedPosition(double x, double y, double z);
    /// A point of the world, or of the node's own space without `includeWorld`.
    VoStatusCode setWorldPosition(double x, double y, double z, bool includeWorld);
    /// Polysets have no weights.
    template <class Number, std::enable_if_t<std::is_floating_point_v<Number>, int> = 0>
    VoStatusCode setWorldPosition(double x, double y, double z, Number includeWorld) = delete;
    /// A point of the space that the matrix leads to from the node's own. kFailure for a matrix without an inverse.
    VoStatusCode setWorldPosition(double x, double y, double z, const VoTM& tm);

    // ---- Look. What depends on the polyset waits for the next change of its shape. kFailure for what the vertex hasn't.

    VoStatusCode normal(double& x, double& y, double& z) const;
    VoStatusCode setNormal(double x, double y, double z);
    /// A frozen normal is not calculated again.
    VoStatusCode freezeNormalFlag(bool& on) const;
    VoStatusCode setFreezeNormalFlag(bool on);

    /// Texture coordinates. Setting those of one vertex gives the others 0, 0 where there were none.
    VoStatusCode st(double& s, double& t) const;
    VoStatusCode setSt(double s, double t);

    VoStatusCode color(double& r, double& g, double& b, double& a) const;
    VoStatusCode setColor(double r, double g, double b, double a);
    VoStatusCode unsetColor();

    // ---- A program's own data on the vertex, under a number of its choice. The bytes stay the program's: the vertex keeps
    // their address and size.

    /// kFailure, with 0 and null, when there are none.
    VoStatusCode blindData(int id, long& size, const char*& data) const;
    /// A size below 1 removes them.
    VoStatusCode setBlindData(int id, long size, const char* data);
    /// kFailure when there are none.
    VoStatusCode removeBlindData(int id);

    /// Off: what depends on the polyset waits until this wrapper's updates are on again.
    VoStatusCode doUpdates(bool on);

 protected:
    friend class VoFriend;
    friend class VoPolygon;
    friend class VoPolyset;
    explicit VoPolysetVertex(Dag_node* node);

 private:
    bool extractType(int& kind, void*& record, void*& parent) const override;

    Dag_node* m_parent = nullptr;
    bool m_immediate = true;
    bool m_pending = false;
};
