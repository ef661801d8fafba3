// A crease that is drawn softer or sharper than the cage has it, and fades out at its ends. The cage stays as it is. One that meets
// others keeps its shape, and fades out where it ends alone.
#pragma once
#include <array>

#include "commands/command.h"
#include "commands/subdiv/cage_command.h"

/// An end inside the body that fades out in its own way.
struct CreaseEnd {
    int32_t edge = -1;  ///< of the crease; starts at the end
    int32_t taper = 0;
    int32_t twin = -1;  ///< by the last run: it is left where the faces on one side are made anew
    bool operator==(const CreaseEnd&) const = default;
};
template <class Io>
void fields(Io& io, CreaseEnd& end) {
    io("edge", end.edge);
    io("taper", end.taper, Range(0, 1000));
    io("twin", end.twin, Since(2));
}

struct ModifyCrease final : CommandOf<ModifyCrease>, CagePartsUser {
    static constexpr int kNumber = 94;

    /// One edge of the crease, or more.
    Input<qxDMD::CageParts> parts;
    double second = 1, first = 0;  ///< see qxDGD::CreaseShape. 1 and 0 leave the crease as it is
    /// So many edges lie between the smooth surface beyond an end inside the body and the whole crease: one that isn't creased, those over
    /// which it fades out, and the first that has all of its shape. 0: it ends there as the cage has it, and keeps its shape all along,
    /// but for another end that fades out.
    int32_t taper = 3;
    std::vector<CreaseEnd> ends;  ///< those with another taper, also where the crease has branched
    std::vector<int32_t>
        shaped;  ///< the half-edges that the last run gave a shape; ~n: left behind in another body
    /// All that the crease has had, numbered alike: it goes on when those are gone that were picked. Found by other picks, they count no
    /// more.
    std::vector<int32_t> known, knownBy;

    template <class Io>
    void fields(Io& io) {
        io("parts", parts);
        io("second", second);
        io("first", first);
        io("taper", taper, Range(0, 1000));
        io("shaped", shaped, NotCopied);
        io("ends", ends, NotCopied, Since(2));
        io("known", known, NotCopied, Since(3));
        io("knownBy", knownBy, NotCopied, Since(3));
    }
    int run() override;
    int undo() override;
    qxDMD::CageParts& cageParts() override { return parts.value; }
    bool follow(const qxDMD::SubdivRemapping& remapping) override;

 private:
    std::array<int32_t, 2> tapersOf(const qxDMD::Subdiv::Cage& cage, const struct CreaseLine& line);
    std::vector<int32_t> picks();
    std::vector<int32_t> shapedByOthers() const;
};
extern template class CommandOf<ModifyCrease>;

/// The half-edges of the crease that an edge belongs to, one behind the other, as far as it runs straight on between faces with four
/// corners. None where it can't have another shape: crossed by other creases, or ending in the middle of three faces.
struct CreaseLine {
    std::vector<int32_t> edges;
    bool isClosed = false;
    bool startsInside = false, endsInside = false;  ///< where it fades out
    bool meetsOthers = false;  ///< at its end, so that nothing but its start can have another shape
};
CreaseLine creaseThrough(const qxDMD::Subdiv::Cage& cage, int32_t edge);
