// Which regions of a cut the picks of a stage mean, now that its curves have moved.
#pragma once
#include <cstddef>
#include <vector>

#include "geometry/trims/cut.h"
#include "geometry/trims/places_left_alone.h"
#include "geometry/trims/trim_records.h"

/// All of the surface lies on the other side of a curve that has left it: nothing of what was picked is there, whatever else bounded that.
bool hasLeftGround(const trim_selector& pick);

class MeantRegions {
 public:
    /// Both stay with the caller.
    MeantRegions(const TrimCut& cut, TrimStage& stage);

    /// All is drawn as when somebody picked: the same places are meant, and the stage has them again. False where these don't tell, as where
    /// something was fitted anew and they have come to its other side. Where all `isTheSame`, that can't be.
    bool pickAgain(const zq_face* faces, bool isTheSame);
    /// By the sides of the curves that the picks know. Older trims alone may bound some regions: these are found in what the curves cut out
    /// of the `whole` surface. Null where there are none.
    void findBesideCurves(const TrimCut* whole);
    void takeClosed();
    /// What no curve has come past stays what it was, whatever the sides of the curves say.
    void leaveAlone(const std::vector<WasLeft>& wereLeft);

    bool isAnyPicked() const;
    /// Of each region, whether the stage leaves it.
    std::vector<bool> areLeft() const;

    std::vector<std::vector<size_t>> ofPicks;  ///< by their numbers
    std::vector<bool> arePicked;               ///< of each region
    bool areSomeMeant = false;                 ///< older holes may have taken others

 private:
    bool isCutting(const trim_selector::Edge& edge) const;
    std::vector<size_t> regionsOf(const trim_selector& pick) const;
    /// Over a silhouette the holes in both walls of a tube are one. Once they are apart again, nobody has picked this one.
    bool liesInSparedWall(size_t region) const;
    void takeEnclosed();
    void takeOnly(std::vector<bool> these);

    bool m_areAllKnown = false;  ///< all that is enclosed is meant, whatever it was before
    const TrimCut& m_cut;
    TrimStage& m_stage;
};
