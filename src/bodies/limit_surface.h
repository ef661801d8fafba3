// Keeps the surfaces of a subdivision body as its cage wants them.
#pragma once
#include <optional>
#include <vector>

#include "base/linear/shapes.h"
#include "bodies/subdiv.h"
#include "construction/dependence.h"
#include "nurbs/evaluate/compact.h"

namespace qxDMD {

class FaceLooks;

/// Where one state of a cage differs from another.
struct CageChanges {
    std::vector<int32_t>
        touched;  ///< faces of the new one that have come, or other neighbours, corners or creases
    std::vector<int32_t> removed;  ///< of the old one
    bool isTopology = false;       ///< more than places and creases
    bool isNone() const { return touched.empty() && removed.empty(); }
};
CageChanges changesBetween(const Subdiv::Cage& before, const Subdiv::Cage& after);

class SubdivLimitSurface final : public Dependent {
 public:
    explicit SubdivLimitSurface(Subdiv& body) : m_body(body) {}

    /// From now on it follows the body's cage. The surfaces that are there show this state of it.
    void begin(const Subdiv::Cage& shown);
    bool isThere() const override;
    /// All surfaces are made anew in the next cycle.
    void renew();
    /// Where the plane of symmetry lies elsewhere by now.
    void renewIfMirrorMoved();
    /// For a copy, whose surfaces are copies.
    void takeMirrorOf(const SubdivLimitSurface& original) {
        m_mirror = original.m_mirror, m_mustRenew = original.m_mustRenew;
    }
    /// The same where nobody knows which faces there are.
    void startAfresh();

    /// That the surfaces run on into, in the body's space.
    struct Mirror {
        qxLinear::Plane plane;
        double tolerance;
        bool isNear(const Mirror& other) const;
    };
    std::optional<Mirror> findMirror() const;

    /// Whether a patch isn't what the cage made it.
    bool isPatchModified(const Dag_node* patch) const;
    bool hasFailed() const { return m_hasFailed; }
    /// Where a vertex lies on the surface, in the world, and the surface's outer side there. Nothing for one without faces.
    struct Place {
        qxLinear::Point point;
        qxLinear::Normal normal;
    };
    std::optional<Place> limitPlace(int32_t vertex) const;
    /// The same for states of the cage, in its own space: see `qxDGA::limitPoints`.
    std::vector<qxLinear::Point> limitPoints(const Subdiv::Cage& cage,
                                             std::span<const int32_t> vertices) const;
    bool moveLimitPoints(Subdiv::Cage& cage, std::span<const int32_t> vertices,
                         std::span<const qxLinear::Point> places) const;
    /// The state of the cage that the surfaces show, and a number that changes with it, and with others' edits of them.
    const Subdiv::Cage& shown() const { return m_shown; }
    uint64_t shownNumber() const { return m_number; }
    /// What changes now is its own doing.
    bool isAtWork() const { return m_isAtWork; }

    void noteEdit() { m_number = nextNumber(); }
    static uint64_t nextNumber();
    /// The surfaces show this cage as they are. `state` is exchanged with the one that the history knows the former by.
    void takeOver(const Subdiv::Cage& cage, uint64_t& state);
    /// The face in this place leaves the body, undoably.
    void dropFace(int32_t id);
    /// u and v of all patches, undoably.
    void exchangeParameters();

 private:
    friend class ShownCommand;
    using Surfaces = std::vector<qxZQ::zqCompactSurface>;
    struct Turnover;
    void run() override;
    CageChanges allOf(const Subdiv::Cage& cage) const;
    Turnover makeFaces(const Subdiv::Cage& cage, const std::vector<int32_t>& faces, const Surfaces& surfaces,
                       const std::vector<int32_t>& removed, FaceLooks& looks);
    void dropBroken(const std::vector<int32_t>& faces);
    Surfaces surfacesOf(const Subdiv::Cage& cage, const std::vector<int32_t>& faces) const;
    void reshape(const std::vector<int32_t>& faces, const Surfaces& surfaces);
    void replaceRecorded(const std::vector<int32_t>& faces, const Surfaces& surfaces, bool all);
    void keepEdited(const std::vector<Dag_node*>& patches);

    Subdiv& m_body;
    Subdiv::Cage m_shown;
    std::optional<Mirror> m_mirror;  ///< that they were made with
    uint64_t m_number = 0;
    uint64_t m_state = 0;  ///< that of the history
    bool m_mustRenew = false, m_hasFailed = false, m_isAtWork = false;
    std::vector<std::unique_ptr<DependenceLink>> m_links;
};

}  // namespace qxDMD
