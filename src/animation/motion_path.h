// Motion paths: actions whose value is a place on a curve of the scene. The curve is run through from frame 0 to 100, evenly; who
// wants to do it at other times bends them with a second action.
#pragma once
#include <memory>
#include <vector>

#include "animation/actions.h"
#include "animation/items.h"

struct Dag_node;

struct Aa_MotionPath final : Aa_Action {
    explicit Aa_MotionPath(Dag_node* curve);
    ~Aa_MotionPath() override;

    /// Before and behind the path it goes on straight, where the action is linear.
    bool placeAt(float time, double (&place)[3]) const;
    /// Whether the way that `placeAt` last went leads anywhere.
    bool hasLength() const;
    bool limits(Range& range) const override;
    Aa_Action* copy(bool deep) const override;
    void beFiled(bool isFiled) override;
    void beUsed(bool isUsed) override;

    /// In the scene, and not owned. No place can be had while it is deleted.
    Dag_node* curve() const { return m_curve; }
    /// The curve was deleted. Undo can bring it back.
    bool isResting() const { return AI_is_resting({ITEM_NODE, m_curve}); }
    /// From now on it follows this one; null when its curve is being freed.
    void follow(Dag_node* curve);

 private:
    bool find(float time, int component, double& value) const override;
    void markCurve() const;

    struct Measured;
    Dag_node* m_curve;
    mutable std::unique_ptr<Measured> m_measured;  ///< the curve as it was last seen
    int m_useCount = 0;
    uint64_t m_age = 0;  ///< among those that follow the curve
};

/// Null for other actions.
Aa_MotionPath* Aa_motion_path(Aa_Action* action);
/// Null without a curve that can be a path.
Aa_MotionPath* Aa_motion_path_create(Dag_node* curve);

/// A curve that isn't animated itself, nor anything above or below it.
bool AI_is_motion_path_curve(Dag_node* node);
/// In the current scene, the oldest first.
std::vector<Aa_MotionPath*> AI_motion_path_actions_of_curve(const Dag_node* curve);
/// What followed one curve follows another.
void AI_retarget_motion_paths(Dag_node* from, Dag_node* to);
