// What points on curves and surfaces have in common: they go by parameters, and stay where they are when those change.
#pragma once
#include <optional>
#include <vector>

#include "display/entities/displayables.h"
#include "scene/places/instance.h"
#include "scene/places/place_on_node.h"

struct CopiedPlaces;

/// A place that keeps to its shape, and comes back with an undo.
class DISP_HeldPlace {
 public:
    const PlaceOnNode& place() const { return m_place; }
    void moveTo(const Dag_node* node, const ShapePlace& place) {
        m_place = {node, place};
        m_left.clear();
    }
    /// The shape is about to be replaced, by one whose parameters correspond or not.
    void prepareReplacement(bool sameRange) { m_correspondsToNext = sameRange; }
    /// The shape has changed. False when it has no such place any more; one that `staysOn` goes to its end then.
    bool follow(const Dag_node* node, const zq_ob* shape, const zq_surface* under, bool staysOn);

 private:
    PlaceOnNode m_place;
    LeftPlaces m_left;
    std::optional<bool> m_correspondsToNext;  ///< while the shape is being replaced
};

class DISP_ShapePoint : public VO_Displayable {
 public:
    /// Where instances show the node at several places, the one that it stands at.
    DagNodeInstance instance() const { return DagNodeInstance(node, m_path.get()); }
    void standAt(const Dag_path* path) { m_path = MO_dag_path_copy(path); }
    void followTo(const Dag_node* from, Dag_node* to) override;
    /// The copy has the same parameters. Undoable.
    void goOverToCopy(const CopiedPlaces& copied);

    const PlaceOnNode& place() const { return m_held.place(); }
    /// The parameters may be any. Whoever calls it tells of the change.
    void moveTo(double u, double v = 0) { m_held.moveTo(node, ShapePlace(shape(), u, v, under())); }

    void prepareReplacement(bool sameRange) override { m_held.prepareReplacement(sameRange); }
    bool followGeometry() override {
        return m_held.follow(node, shape(), under(), kind() != DISP_SURFACE_POINT);
    }

 protected:
    virtual const zq_ob* shape() const = 0;
    /// Of a curve on surface: the surface.
    virtual const zq_surface* under() const { return nullptr; }

 private:
    class GoOverCommand;

    std::unique_ptr<Dag_path> m_path;
    DISP_HeldPlace m_held;
};

/// The node that it rests on, at the place where it stands.
DagNodeInstance DISP_ground_instance(const VO_Displayable* displayable);

/// Points that were put there lie on the copies from now on.
void DISP_go_over_to_copies(const CopiedPlaces& copied);
