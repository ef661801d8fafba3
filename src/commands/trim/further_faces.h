// Sheets and planes that part bodies. Who cuts a body along one means all of its faces: also those that the sheet comes to later.
#pragma once
#include <functional>
#include <set>
#include <unordered_set>
#include <utility>
#include <vector>

#include "commands/command.h"
#include "geometry/trims/trim_records.h"

/// What users have cut off along a line.
struct CutPart {
    TrimSide side;
    bool isInside;  ///< it lies behind the sheet
    auto operator<=>(const CutPart&) const = default;
    /// Else what lies before it
    bool isInsideGone() const { return isInside == (side == TrimSide::Discard); }
};
/// With the stage that the line bounds, along those of `lines`. Two where users have cut off what lies on both sides, or by turns.
void MO_add_parts_cut_off(const MO_Curve_on_Surface* line,
                          const std::unordered_set<const MO_Curve_on_Surface*>& lines,
                          std::set<CutPart>& parts);

/// The same with all stages along these lines.
std::set<CutPart> MO_parts_cut_off(const std::vector<const MO_Curve_on_Surface*>& lines);
/// Along all that a command has drawn.
std::set<CutPart> MO_parts_cut_off(const std::vector<Output<MO_Curve_on_Surface*>>& drawn);

class FurtherFaces {
 public:
    /// Lines of one sheet whose ends are so near to each other are one, over an edge of the body.
    /// `areOneBody`: two faces hang together.
    using AreOneBody = std::function<bool(const Dag_node*, const Dag_node*)>;
    explicit FurtherFaces(double joint, AreOneBody areOneBody = {})
        : m_joint(joint), m_areOneBody(std::move(areOneBody)) {}
    /// As they are before the command draws them anew. Faces on which such a line has ever been are as users have left them.
    void know(const MO_Curve_on_Surface* curve, size_t sheet);
    /// Where a line goes over from faces that were cut along it to one that it has come to, that is cut like these. So are those of a
    /// pocket in the same body, whose lines lie apart.
    void cut(const std::vector<std::pair<MO_Curve_on_Surface*, size_t>>& drawn) const;

 private:
    using Face = std::pair<Dag_node*, size_t>;  ///< one that a sheet has met
    std::set<Face> m_known;
    double m_joint;
    AreOneBody m_areOneBody;
};
