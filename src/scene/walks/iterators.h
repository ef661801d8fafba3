// Cursors over what the scene holds, all with one face: generic code asks any of them for any item and gets null where
// an iterator has no such thing.
//
//     for (TcIteratorDagNode at(root, false); at.notAtEnd(); at.next()) use(at.currentNode());
//
// What they stand on has to stay where it is until the next step.
#pragma once
#include "scene/walks/cv_walker.h"
#include "scene/walks/walkers.h"

struct Attributes;
struct Keypoint;

class TcIterator {
 public:
    virtual ~TcIterator() = default;
    virtual void next() = 0;
    /// Ask before each look at an item.
    virtual bool notAtEnd() = 0;
    /// The next step passes by what lies below the current node.
    virtual void prune() {}

    virtual Dag_node* currentNode() const { return nullptr; }
    virtual int depth() const { return 0; }
    virtual Spline_surface* currentSplineSurface() const { return nullptr; }
    virtual int32_t currentItemType() const { return ITEM_NONE; }
    virtual zq_spline* currentZqSpline() const { return nullptr; }
    virtual zq_surface* currentZqSurface() const { return nullptr; }
    virtual zq_cnode* currentZqSplineCV() const { return nullptr; }
    virtual zq_snode* currentZqSurfaceCV() const { return nullptr; }
    virtual PS_Vertex* currentPolysetVertex() const { return nullptr; }
    virtual PS_Polyset* currentPolyset() const { return nullptr; }
    virtual Keypoint* currentKeyPoint() const { return nullptr; }
    virtual MO_Curve_on_Surface* currentCurveOnSurface() const { return nullptr; }
};

// ---- Nodes

/// Every node below a root. Instances are met one by one, with all that lies in them.
class TcIteratorDagNode : public TcIterator {
 public:
    TcIteratorDagNode(Dag_node* root, bool walkRootSiblings) : m_walk(root, walkRootSiblings) {}
    void next() override { m_walk.next(); }
    bool notAtEnd() override { return m_walk.notAtEnd(); }
    void prune() override { m_walk.prune(); }
    Dag_node* currentNode() const override { return m_walk.current(); }
    int depth() const override { return m_walk.depth(); }

 protected:
    DagEachNodeOnceWalker m_walk;
};

/// Passes by further instances and what lies in them.
class TcIteratorDagNodeNoInstances final : public TcIteratorDagNode {
 public:
    using TcIteratorDagNode::TcIteratorDagNode;
    bool notAtEnd() override { return m_walk.skipNonFirstInstances(); }
};

/// Meets every instance, but what lies in them once.
class TcIteratorDagEachNodeOnce final : public TcIteratorDagNode {
 public:
    using TcIteratorDagNode::TcIteratorDagNode;
    void next() override { m_walk.nextSkipInstances(); }
};

/// All instances of a node, then those of the group around the last of them, and so on up.
class TcIteratorDagInstancesUp final : public TcIterator {
 public:
    explicit TcIteratorDagInstancesUp(Dag_node* node) : m_node(DAG_get_first_instance(node)) {}
    void next() override { m_node = m_node->nextInstance ? m_node->nextInstance : m_node->parent; }
    bool notAtEnd() override { return m_node; }
    Dag_node* currentNode() const override { return m_node; }

 private:
    Dag_node* m_node;
};

// ---- Control vertices below a root

class TcIteratorDagCV final : public TcIterator {
 public:
    TcIteratorDagCV(Dag_node* root, bool walkRootSiblings, bool skipClusters)
        : m_walk(root, walkRootSiblings, skipClusters) {}
    void next() override { m_walk.next(); }
    bool notAtEnd() override { return m_walk.notAtEnd(); }

    Dag_node* currentNode() const override { return m_walk.currentNode(); }
    Spline_surface* currentSplineSurface() const override { return m_walk.currentSplineSurface(); }
    int32_t currentItemType() const override { return m_walk.currentItemType(); }
    zq_spline* currentZqSpline() const override { return m_walk.currentZqSpline(); }
    zq_surface* currentZqSurface() const override { return m_walk.currentZqSurface(); }
    zq_cnode* currentZqSplineCV() const override { return m_walk.currentZqSplineCV(); }
    zq_snode* currentZqSurfaceCV() const override { return m_walk.currentZqSurfaceCV(); }
    PS_Vertex* currentPolysetVertex() const override { return m_walk.currentPolysetVertex(); }
    PS_Polyset* currentPolyset() const override { return m_walk.currentPolyset(); }

 private:
    DagCVWalker m_walk;
};

// ---- Control nodes. Those called Node begin with the outer knots, which have no control point.

class TcIteratorZQSplineCV : public TcIterator {
 public:
    explicit TcIteratorZQSplineCV(zq_spline* spline) : TcIteratorZQSplineCV(spline, false) {}
    void next() override;
    bool notAtEnd() override { return m_cv; }
    zq_cnode* currentZqSplineCV() const override { return m_cv; }

 protected:
    TcIteratorZQSplineCV(zq_spline* spline, bool withOuterKnots);

 private:
    zq_cnode* m_cv;
};

class TcIteratorZQSplineNode final : public TcIteratorZQSplineCV {
 public:
    explicit TcIteratorZQSplineNode(zq_spline* spline) : TcIteratorZQSplineCV(spline, true) {}
};

/// Row by row.
class TcIteratorZQSurfaceCV : public TcIterator {
 public:
    explicit TcIteratorZQSurfaceCV(zq_surface* surface) : TcIteratorZQSurfaceCV(surface, false) {}
    void next() override;
    bool notAtEnd() override { return m_cv; }
    zq_snode* currentZqSurfaceCV() const override { return m_cv; }

 protected:
    TcIteratorZQSurfaceCV(zq_surface* surface, bool withOuterKnots);

 private:
    zq_snode* m_row;
    zq_snode* m_cv;
};

class TcIteratorZQSurfaceNode final : public TcIteratorZQSurfaceCV {
 public:
    explicit TcIteratorZQSurfaceNode(zq_surface* surface) : TcIteratorZQSurfaceCV(surface, true) {}
};

/// The control nodes of all splines of one curve or face.
class TcIteratorNodeZQSplineCV : public TcIterator {
 public:
    explicit TcIteratorNodeZQSplineCV(Dag_node* node) : TcIteratorNodeZQSplineCV(node, false) {}
    void next() override;
    bool notAtEnd() override { return m_cv; }
    Spline_surface* currentSplineSurface() const override { return m_ss; }
    zq_spline* currentZqSpline() const override { return DAG_ss_get_zq_spline(m_ss); }
    zq_cnode* currentZqSplineCV() const override { return m_cv; }

 protected:
    TcIteratorNodeZQSplineCV(Dag_node* node, bool withOuterKnots);

 private:
    void moveTo(Spline_surface* ss);

    const bool m_withOuterKnots;
    Spline_surface* m_ss = nullptr;
    zq_cnode* m_cv = nullptr;
};

class TcIteratorNodeZQSplineNode final : public TcIteratorNodeZQSplineCV {
 public:
    explicit TcIteratorNodeZQSplineNode(Dag_node* node) : TcIteratorNodeZQSplineCV(node, true) {}
};

// ---- Curves on surface

class TcIteratorNodeCrvOnSrf final : public TcIterator {
 public:
    explicit TcIteratorNodeCrvOnSrf(Dag_node* surfaceNode);
    void next() override { m_curve = m_curve->next; }
    bool notAtEnd() override { return m_curve; }
    MO_Curve_on_Surface* currentCurveOnSurface() const override { return m_curve; }

 private:
    MO_Curve_on_Surface* m_curve = nullptr;
};

// ---- Key points

/// Of everything that a node's curve or surface was built as.
class TcIteratorNodeKeyPoint final : public TcIterator {
 public:
    explicit TcIteratorNodeKeyPoint(Dag_node* node);
    void next() override;
    bool notAtEnd() override { return m_keyPoint; }
    Keypoint* currentKeyPoint() const override { return m_keyPoint; }

 private:
    void moveTo(Attributes* record);

    Attributes* m_record = nullptr;
    Keypoint* m_keyPoint = nullptr;
};
