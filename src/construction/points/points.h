// Construction points: what commands, deformations and tools are built by. They follow what they were placed on.
//
//     const qx::Reference<qxDMD::Point> point(new qxDMD::Point(new qxDMD::SurfacePoint(DagNodeInstance(node), u, v)));
//     point->changed.connect(&client, [](qxDMD::Point* point) { ... });
//
// A point has two halves. What users hold is the Point, which is always the same one. What it stands on is its base, of which there
// are several kinds: points_in_space.h, points_on_nodes.h, points_on_meshes.h and points_on_sections.h.
#pragma once
#include <memory>
#include <optional>
#include <set>
#include <utility>

#include "application/undo.h"
#include "base/counting.h"
#include "base/linear/points.h"
#include "base/signals.h"
#include "nurbs/fwd.h"

class ioReadContext;
class ioWriteContext;

namespace qxDMD {

class PointBase;

/// When the geometry below it is deleted, it stands on what is left there, in the end on nothing; when that comes back by an undo,
/// so does the point.
class Point : public qx::ReferenceCount {
 public:
    Point();
    explicit Point(const qx::Reference<PointBase>& base);
    ~Point() override;

    /// Empty for a point that was never placed.
    const qx::Reference<PointBase>& base() const { return m_base; }
    /// Undoable. Answers the previous one.
    qx::Reference<PointBase> setBase(const qx::Reference<PointBase>& base);

    /// Its base can be evaluated.
    bool isValid() const;
    /// In the world; the origin without a base.
    qxLinear::Point position() const;

    qxRTB::Signal<Point*> changed;  ///< it is in another place, or stands on something else
    qxRTB::Signal<Point*> deleted;  ///< it is about to end

 private:
    friend class PointBase;
    class AssignCommand;
    void put(qx::Reference<PointBase> base);

    qx::Reference<PointBase> m_base;
    std::shared_ptr<Point*> m_handle;  ///< for commands, which may outlive it: null from then on
};

/// Several points may share one. It is made with `new` and held by references from the start.
class PointBase : public qx::ReferenceCount {
 public:
    ~PointBase() override;

    virtual bool isValid() const = 0;
    /// In the world. Where there is nothing to evaluate any more, it is where it was last.
    virtual qxLinear::Point position() const = 0;
    /// Along the curve that it lies on: of length 1, or on the curves of nodes as fast as the parameter runs. Nothing for other
    /// kinds.
    virtual std::optional<qxLinear::Vector> tangent() const { return {}; }
    /// Of the curve that it lies on.
    enum End : int { AtStart = 0, AtEnd = 1, Between = 2 };
    virtual End endType() const { return Between; }

    /// False: no step of the history holds its changes, nor that a point was put onto it.
    bool isUndoable() const { return m_isUndoable; }

 protected:
    explicit PointBase(bool undoable);

    /// Tells its points. Every change of what they can ask ends so.
    void notifyClients();
    virtual void placeChanged() { notifyClients(); }
    bool hasPoints() const { return !m_clients.empty(); }
    static End endOf(const zq_spline* curve, double t);

    // While what it lies on is away, another base stands in for it.

    virtual bool isThere() const { return true; }
    virtual qx::Reference<PointBase> makeStandIn() const;
    /// For a base that stands in: it starts here.
    virtual void standAt(const qxLinear::Point& point) {}
    /// It has just left: who stands in for it starts where it was.
    void leave();
    /// Puts its points, and those of all who stand in for it, onto the one that is to carry them now.
    void settle();

 private:
    friend class Point;
    PointBase& eldest();
    qx::Reference<PointBase> present();

    std::set<Point*> m_clients;
    qx::Reference<PointBase> m_insteadOf;  ///< whose place it takes
    PointBase* m_standIn = nullptr;        ///< who takes its own; it lives as long as somebody needs it
    const bool m_isUndoable;
};

/// The same base as what it is; empty when it is of another kind.
template <class Kind>
qx::Reference<Kind> pointAs(const qx::Reference<PointBase>& base) {
    return dynamic_cast<Kind*>(base.get());
}

/// In a list of fields, a point is stored with the first one that holds it, and is the same for all who do. Where the file doesn't
/// have what it lies on, it is free there.
void fields(ioWriteContext& io, qx::Reference<Point>& point);
void fields(ioReadContext& io, qx::Reference<Point>& point);

/// A base whose place is a value. Edits are undoable, and its points hear of each once.
template <class Place, class Base = PointBase>
class PlacedPoint : public Base {
 protected:
    template <class... Args>
    explicit PlacedPoint(Place place, Args&&... args)
        : Base(std::forward<Args>(args)...), m_place(std::move(place)) {}

    const Place& place() const { return m_place; }
    void moveTo(Place place) {
        if (this->isUndoable() && qxHearthBase::undoGetGroup())
            qxHearthBase::runCommand<EditCommand>(*this, std::move(place));
        else
            exchange(place);
    }

    /// What it lies on has changed, and given it another place. Who undoes the one undoes the other, with all that the place
    /// remembers: by that it follows the next change.
    void followTo(Place place) {
        if (place == m_place) return;
        if (this->isUndoable() && qxHearthBase::undoGetGroup())
            qxHearthBase::runCommand<FollowCommand>(*this, place);
        m_place = std::move(place);
    }
    /// Without undo, and nobody is told.
    void startAt(Place place) { m_place = std::move(place); }

 private:
    void exchange(Place& other) {
        std::swap(m_place, other);
        this->placeChanged();
    }

    class EditCommand final : public qxHearthBase::ModelCommand<EditCommand> {
     public:
        EditCommand(qxUndo::Group* group, PlacedPoint& point, Place place)
            : qxHearthBase::ModelCommand<EditCommand>(group), m_point(&point), m_other(std::move(place)) {}
        bool apply() override { return m_point->exchange(m_other), true; }
        bool undo() override { return m_point->exchange(m_other), true; }

     private:
        qx::Reference<PlacedPoint> m_point;
        Place m_other;
    };

    /// Undone or redone, the point is where it was by then before what it lies on is.
    class FollowCommand final : public qxHearthBase::ModelCommand<FollowCommand> {
     public:
        FollowCommand(qxUndo::Group* group, PlacedPoint& point, Place place)
            : qxHearthBase::ModelCommand<FollowCommand>(group),
              m_point(&point),
              m_before(point.m_place),
              m_now(std::move(place)) {}
        bool apply() override { return m_point->m_place = m_now, true; }
        bool undo() override { return m_point->m_place = m_before, true; }

     private:
        qx::Reference<PlacedPoint> m_point;
        Place m_before, m_now;
    };

    Place m_place;
};

}  // namespace qxDMD
