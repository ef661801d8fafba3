// What planes have cut out of nodes in the last run, and which curves show it: what is as it was isn't cut again, nor shown.
#pragma once
#include <cstdint>
#include <memory>
#include <span>
#include <unordered_map>

#include "commands/remembered.h"
#include "construction/section_cutting.h"

struct Dag_node;
struct zq_spline;

/// A curve in which a plane cuts a node. It lives as long as the sections.
struct CutCurve {
    const PlaneSection* section;
    uint64_t of = 0;  ///< a number for what it was made of; 0: that can't be told
    const zq_spline* curve() const { return section->curve.get(); }
};

class SectionMemory {
 public:
    using OnlySparesWork = void;
    using Sections = Remembered<std::vector<NodeSection>>::Kept;
    struct Cut {
        Sections sections;
        uint64_t of = 0;
        /// One of them, in the plane of that number.
        CutCurve curve(size_t plane, size_t number) const;
    };

    /// It is about these planes, which have to live as long as the run. The group holds the curves of the last one; null for none.
    void beginRun(std::span<const qxLinear::Plane> planes, double tolerance, bool makesPolylines,
                  const Dag_node* group);
    /// Calls MO_cut_with_planes where it has to.
    Cut cut(const DagNodeInstance& node);
    /// The node still shows this one, where the last run has left it. From then on it is known to the next run as well.
    bool isShown(const Dag_node* node, const CutCurve& curve);
    void noteShown(const Dag_node* node, const CutCurve& curve);
    void endRun(const Dag_node* group);

    bool operator==(const SectionMemory&) const { return true; }

 private:
    struct Shown {
        uint64_t of, shape;
    };
    std::span<const qxLinear::Plane> m_planes;
    double m_tolerance = 0;
    uint64_t m_how = 0;
    Remembered<std::vector<NodeSection>> m_cut;
    const Dag_node* m_group = nullptr;  ///< null where it has been moved since
    uint64_t m_place = 0;               ///< of the group
    using All = std::unordered_map<const Dag_node*, Shown>;
    std::shared_ptr<const All> m_shown = std::make_shared<const All>();
    All m_now;
};
