// Closed lines that a surface is to join without a twist.
#pragma once
#include <array>
#include <optional>
#include <span>

#include "shapes/joints/joint_shares.h"

/// Places that belong together, as shares of each ring: one begins a corner where there is any. From there on the second ring runs beside
/// the first one, or has to be turned round to do so.
struct RingPair {
    double first = 0, second = 0;
    bool isOpposite = false;
    /// See BlendOptions: in no corner would sections part or meet.
    std::array<bool, 2> mayLeaveStraight{true, true};
    /// Of sections where smooth rings bend otherwise: up to it, these may change their speeds there all at once.
    double lean = 0;
};
/// What the rings lie on counts as well: between the ends of two pipes that stand side by side, a bend leads over from one to the other.
RingPair MS_pair_rings(const Joint& first, const Joint& second);
/// Both as a surface between them meets them: once round from their pair on, the second one beside the first, and corner by corner. They go
/// by their lengths. Where more than the pair has to come together, the answer leads from the first one's shares to the second one's.
std::optional<JointLead> MS_bring_together(Joint (&rings)[2], const RingPair& pair);
/// The same for open lines that run alike and go by their lengths, as the ends of two beams: where both go on from lines into arcs that
/// turn alike, or have such corners, these places come together. Nothing, and no change, for others. Sections have to leave both lines
/// straight on then (see BlendOptions): leaning ones would turn with the arc alone, and leave a crease where it begins.
std::optional<JointLead> MS_bring_bends_together(Joint (&lines)[2]);
/// Whether a line has such places at all.
bool MS_has_bends(const Joint& line);
/// A whole row of rings, as a surface through all of them meets them. Where any of them has corners, all begin at one.
struct RingRow {
    double start = 0;  ///< a share of the first ring: there it begins from then on
    std::array<bool, 2> mayLeaveStraight{true, true};
};
RingRow MS_bring_in_row(std::span<Joint> rings);
