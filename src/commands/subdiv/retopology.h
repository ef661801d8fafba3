// Vertices that are moved come to lie on a reference again: on surfaces and meshes, on the bodies as they were, or on a plane.
#pragma once
#include "commands/command.h"
#include "commands/subdiv/cage_command.h"
#include "commands/subdiv/retopology_mesh.h"

class RetopologyGround;

struct Retopology final : CommandOf<Retopology>, CageUser {
    static constexpr int kNumber = 87;
    enum class Target : int32_t { Open, References, Bodies, Plane };

    /// All of their cages, so nothing but the bodies is named. Those that are split off join them.
    std::vector<Input<qxDMD::CageParts>> bodies;
    std::vector<Input<Dag_node*>> references;
    Target target = Target::Open;  ///< found when it is needed. A plane may be asked for
    qxLinear::Point origin{0., 0., 0.};
    qxLinear::Vector u{10000., 0., 0.}, v{0., 10000., 0.};  ///< of the plane
    bool isActive = false;
    bool isSuspended = true;  ///< vertices stay where they are put, and start from there
    double toolDistance = 10, toolWeight = 1;
    bool toolFlag = true;
    RetopologyMesh mesh;

    template <class Io>
    void fields(Io& io) {
        io("bodies", bodies);
        io("references", references);
        io("target", target, Range(Target::Open, Target::Plane));
        io("origin", origin);
        io("u", u);
        io("v", v);
        io("active", isActive);
        io("suspended", isSuspended);
        io("toolDistance", toolDistance);
        io("toolWeight", toolWeight);
        io("toolFlag", toolFlag);
        io("mesh", mesh, NotCopied);
    }
    int run() override;
    void onDagModified(Dag_node* node) override;
    bool onDagDeleted(Dag_node* node) override;
    void forget(const void* record) override;
    void read(ioReadContext& io) override;
    bool follow(const qxDMD::SubdivRemapping& remapping) override;
    void onCageMoved(const Dag_node* body, const qxLinear::AffineMatrix& matrix) override;
    void onReplayed() override { remember(); }

    void setPlane(const qxLinear::Point& through, const qxLinear::Normal& normal);
    /// Not twice, and not what is part of the bodies.
    void addReference(Dag_node* node);
    /// A surface or shell that the vertices are drawn onto.
    bool isSurfaceReference(const Dag_node* node) const;

    /// Whether a part of a body's cage lies below a face of the mesh. Half-edges count for themselves.
    bool coversVertex(const Dag_node* body, int32_t vertex) const;
    bool coversEdge(const Dag_node* body, int32_t edge) const;
    bool coversFace(const Dag_node* body, int32_t face) const;

 private:
    bool isBody(const Dag_node* node) const;
    bool drop(const Dag_node* node);
    void remember();
    void findGround();

    std::vector<std::pair<const Dag_node*, qxDMD::Subdiv::Cage>>
        m_seen;  ///< the bodies as the last run left them
    std::shared_ptr<const RetopologyGround> m_ground;
};
extern template class CommandOf<Retopology>;
