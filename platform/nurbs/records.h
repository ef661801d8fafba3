// The kernel's records: splines and surfaces with their control points and knots in flat arrays, and the faces,
// boundaries and trim edges that bound them.
//
// Knots. A spline of degree m with n spans has n + m control points and n + 2m - 1 knots (the two outermost knots
// of the textbook vector carry nothing and are not kept). Its domain runs from knot m - 1 to knot m - 1 + n.
//
// Control points. Rational points are stored multiplied by their weight: (w x, w y, w z, w).
//
// Control nodes. The scene hangs attributes, clusters and animation on single control points and picks them one by
// one. A node stands for one knot and, from node m - 1 on, one control point. Nodes are made when somebody first asks
// for them and then keep their address through every edit in place that keeps their control point.
#pragma once
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

#include "nurbs/fwd.h"

struct Hanger;
struct zq_cnodes;
struct zq_snodes;

/// Object kinds as callers test and files store them.
enum class ZqKind : int32_t {
    Spline = 11,
    Curve = 12,
    CurveList = 13,
    Surface = 20,
    TrimEdge = 25,
    Boundary = 26,
    Face = 27,
    Shell = 28
};

/// How a spline or one direction of a surface meets itself.
enum ZqForm : int32_t { ZQ_FORM_INVALID = -1, ZQ_FORM_OPEN = 0, ZQ_FORM_CLOSED = 1, ZQ_FORM_PERIODIC = 2 };

/// Smallest and largest coordinates; `dim` of them count.
struct zq_mmbox {
    double min[4];
    double max[4];
};

/// What every kernel object begins with. The box is a cache: who changes the shape drops it (`zq_boxdel`).
/// Objects are freed with `zq_delete`, which knows their kinds.
struct zq_ob {
    explicit zq_ob(ZqKind k) : kind(k) {}
    zq_ob(const zq_ob&) = delete;
    zq_ob& operator=(const zq_ob&) = delete;
    ~zq_ob() { delete box.load(); }

    const ZqKind kind;
    mutable std::atomic<zq_mmbox*> box{nullptr};
};

/// One B-spline. The pieces of a curve form a ring.
struct zq_spline : zq_ob {
    zq_spline();
    ~zq_spline();

    int type = 0;  ///< what it was built as: 0 free form, 1 line; other codes are their callers'
    int dim = 3;
    int degree = 0;
    int spans = 0;
    int rational = 0;  ///< 1: a weight follows the coordinates; -1: the weight counts as one more coordinate
    ZqForm form = ZQ_FORM_INVALID;

    std::vector<double> knots;
    std::vector<double> cvs;

    zq_spline* next = this;
    zq_spline* prev = this;

    int cvCount() const { return spans + degree; }
    int knotCount() const { return spans + 2 * degree - 1; }
    int stride() const { return dim + (rational ? 1 : 0); }
    double* cv(int i) { return cvs.data() + static_cast<size_t>(i) * stride(); }
    const double* cv(int i) const { return cvs.data() + static_cast<size_t>(i) * stride(); }
    /// Control points are stored times their weight, which is 1 where the record has none.
    double weightOf(const double* cv) const { return rational > 0 ? cv[dim] : 1; }
    double weight(int i) const { return weightOf(cv(i)); }
    double start() const { return knots[degree - 1]; }
    double end() const { return knots[degree - 1 + spans]; }

    std::unique_ptr<zq_cnodes> nodes;  ///< null until somebody asked for a node
    mutable std::atomic<std::vector<double>*> spanLengths{
        nullptr};  ///< a cache like the box, and dropped with it
};

/// A chain of splines, end to start. The curve owns them.
struct zq_curve : zq_ob {
    zq_curve() : zq_ob(ZqKind::Curve) {}
    ~zq_curve();

    int dim = 3;
    ZqForm form = ZQ_FORM_INVALID;
    int pieces = 0;
    zq_spline* first = nullptr;
};

/// Curves side by side, owned by the list.
struct zq_crvl : zq_ob {
    zq_crvl() : zq_ob(ZqKind::CurveList) {}
    ~zq_crvl();

    std::vector<zq_curve*> curves;
};

/// One tensor-product surface. The control points of one u row follow each other; cv(i, j) is the i-th in u of row j.
/// Whoever keeps a surface holds a share of it: its maker, and every face that lies on it. The last one frees it.
struct zq_surface : zq_ob {
    zq_surface();
    ~zq_surface();

    struct Direction {
        int degree = 0;
        int spans = 0;
        ZqForm form = ZQ_FORM_INVALID;
        int pole = 0;  ///< 1: the start edge is one point, 2: the end edge is, 3: both are
        std::vector<double> knots;

        int cvCount() const { return spans + degree; }
        int knotCount() const { return spans + 2 * degree - 1; }
        double start() const { return knots[degree - 1]; }
        double end() const { return knots[degree - 1 + spans]; }
    };

    int dim = 3;
    int rational = 0;
    Direction u, v;
    std::vector<double> cvs;

    int stride() const { return dim + (rational ? 1 : 0); }
    double* cv(int i, int j) { return cvs.data() + (static_cast<size_t>(j) * u.cvCount() + i) * stride(); }
    const double* cv(int i, int j) const {
        return cvs.data() + (static_cast<size_t>(j) * u.cvCount() + i) * stride();
    }
    double weightOf(const double* cv) const { return rational > 0 ? cv[dim] : 1; }
    double weight(int i, int j) const { return weightOf(cv(i, j)); }

    mutable std::atomic<int32_t> shares{1};
    std::unique_ptr<zq_snodes> nodes;
};

/// The edge of the neighbouring face. Setting one side sets both and frees former partners, so that no edge names one that
/// is gone or doesn't name it back.
class zq_twin {
 public:
    explicit zq_twin(zq_tedge& owner) : m_owner(owner) {}
    zq_twin(const zq_twin&) = delete;
    zq_twin& operator=(const zq_twin&) = delete;
    zq_twin& operator=(zq_tedge* other);

    operator zq_tedge*() const { return m_other; }
    zq_tedge* operator->() const { return m_other; }

 private:
    zq_tedge& m_owner;
    zq_tedge* m_other = nullptr;
};

/// One trim edge: a curve in the face's parameter space, and where built the curve in space.
/// Two edges of neighbouring faces are each other's twin; one of them may carry the space curve for both.
struct zq_tedge : zq_ob {
    zq_tedge() : zq_ob(ZqKind::TrimEdge) {}
    ~zq_tedge();

    zq_tedge* next = nullptr;
    zq_tedge* prev = nullptr;
    zq_boundary* boundary = nullptr;
    zq_twin twin{*this};

    zq_curve* pedge = nullptr;  ///< parameter-space curve; owned
    double tol2d = 0;
    zq_curve* edge = nullptr;  ///< space curve; owned
    double tol3d = 0;
    int reversed = 0;  ///< the space curve runs against the parameter-space curve
    int continuity = 0;
    int monotone = 0;
    int mark = 0;
    Hanger* hangers = nullptr;
};

/// A closed ring of trim edges. The material lies to the left of its direction.
struct zq_boundary : zq_ob {
    zq_boundary() : zq_ob(ZqKind::Boundary) {}
    ~zq_boundary();

    zq_boundary* next = nullptr;
    zq_boundary* prev = nullptr;
    zq_face* face = nullptr;
    int type = 0;  ///< negative: marked for removal
    zq_tedge* first = nullptr;
};

/// A region of a surface: its outer boundary first, then its holes. Faces form a ring.
struct zq_face : zq_ob {
    zq_face() : zq_ob(ZqKind::Face) {}
    ~zq_face();

    zq_face* next = this;
    zq_face* prev = this;
    zq_shell* shell = nullptr;
    zq_surface* surface = nullptr;  ///< a share of it
    int flipNormal = 0;
    int type = 0;
    zq_boundary* outer = nullptr;  ///< null: the whole surface
    Hanger* hangers = nullptr;
};

/// A ring of faces joined along twin edges. The shell owns them.
struct zq_shell : zq_ob {
    zq_shell() : zq_ob(ZqKind::Shell) {}
    ~zq_shell();

    int closed = 0;
    zq_face* first = nullptr;
    Hanger* hangers = nullptr;
};

/// A control node of a spline. Neighbours with equal knots share one knot value; `Pw` is null on knot-only nodes.
struct zq_cnode {
    zq_cnode* next;
    zq_cnode* prev;
    double* Pw;
    const double* knot;
    zq_spline* spline;
    Hanger* hangers;
    void* data;
};

/// A control node of a surface, linked in both directions.
struct zq_snode {
    zq_snode* nextu;
    zq_snode* prevu;
    zq_snode* nextv;
    zq_snode* prevv;
    double* Pw;
    const double* knotu;
    const double* knotv;
    zq_surface* surface;
    Hanger* hangers;
    void* data;
};

/// The node list's ends, and the node of the first control point (null for a spline without spans).
zq_cnode* startt_node(zq_spline* spline);
zq_cnode* endt_node(zq_spline* spline);
zq_cnode* zq_first_cv_node(zq_spline* spline);
zq_cnode* zq_cv_node(zq_spline* spline, int i);
int zq_cv_index(const zq_cnode* node);  ///< -1 for a knot-only node

zq_snode* zq_corner_node(zq_surface* surface);
zq_snode* zq_cv_node(zq_surface* surface, int i, int j);
bool zq_cv_place(const zq_snode* node, int& i, int& j);  ///< false for a knot-only node
zq_snode* startu_node(zq_snode* node);
zq_snode* endu_node(zq_snode* node);
zq_snode* startv_node(zq_snode* node);
zq_snode* endv_node(zq_snode* node);

/// What the data model wants to know of control nodes, and how it gets back the hangers of dying records. Nodes
/// are reported only where somebody has asked for nodes: first as deleted, then as freed, or as returned by an undo.
struct ZqNodeHooks {
    void (*curveNodeDeleted)(zq_cnode*) = nullptr;
    void (*curveNodeReturned)(zq_cnode*) = nullptr;
    void (*curveNodeFreed)(zq_cnode*) = nullptr;
    void (*surfaceNodeDeleted)(zq_snode*) = nullptr;
    void (*surfaceNodeReturned)(zq_snode*) = nullptr;
    void (*surfaceNodeFreed)(zq_snode*) = nullptr;
    void (*freeHangers)(Hanger*) = nullptr;
    /// Called for every trim edge, boundary and face, on the thread that frees it.
    void (*trimFreed)(zq_ob*) = nullptr;
};
extern ZqNodeHooks zq_node_hooks;

/// Computations on copies keep the data model out of it: between these two, nodes that this thread deletes aren't reported
/// as deleted. What hangs on them is still given back. Pairs may nest.
void vo_zq_clear_callbacks();
void vo_zq_set_callbacks();

namespace nurbs {

/// The kernel's own edits say which control points they made or took away, so that the nodes of all others stay. Called after
/// the arrays have changed; without nodes there is nothing to do. After an edit that says nothing the nodes follow the knots.
/// Edits of what the data model shows say more: see vertices.h.
void pointsInserted(zq_spline& spline, int at, int count);
void pointsRemoved(zq_spline& spline, int at, int count);
void rowsInserted(zq_surface& surface, bool alongV, int at, int count);  ///< rows across u, or across v
void rowsRemoved(zq_surface& surface, bool alongV, int at, int count);

}  // namespace nurbs
