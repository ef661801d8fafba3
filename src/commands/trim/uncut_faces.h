// Faces of a body that another one doesn't meet. Who unites bodies, cuts them out of each other or halves them leaves nothing of a body
// on one side of the other: a face that comes to lie there as a whole goes like those that were cut, and is back once it lies elsewhere.
#pragma once
#include <cstdint>
#include <functional>
#include <optional>
#include <unordered_set>
#include <vector>

#include "commands/trim/beside_sheet.h"
#include "commands/trim/further_faces.h"

struct Dag_node;
struct MO_Curve_on_Surface;
template <class T>
struct Output;

/// One of the surfaces of a group that a command draws on.
struct FaceOfBody {
    Dag_node* node;
    /// Whether all of it lies in what cuts the others. Told where nothing is drawn, or only along its border.
    std::optional<bool> isInside;
    bool isTouched = false;   ///< something is drawn there
    size_t cutter = 0;        ///< the input that it lies next to
    bool isCopy = false;      ///< in an array
    bool isForUsers = false;  ///< it lies in a face of the other body, and they choose which of the two stays
    bool isOfPart = false;    ///< users have cut its body before they put that into this one
    bool isHiddenByOthers = false;  ///< it lies where they have cut off along another command's lines
    bool isFlush = false;           ///< some of it lies in a face of the other body
};
/// What a command has drawn on them. See `DrawnOnEach` for the counts.
struct LinesOnFaces {
    std::vector<Output<MO_Curve_on_Surface*>>& drawn;
    std::vector<int32_t>& counts;
    size_t inputCount;
};

/// Cuts off all of a face, or nothing of it, by where it lies: it gets a line that waits there, behind the others. Null where it can have
/// none.
MO_Curve_on_Surface* MO_cut_whole_face(const FaceOfBody& face, const CutPart& part, LinesOnFaces& lines);

struct UncutFaces {
    std::vector<Dag_node*> inside, outside;  ///< where they lay when the command last ran
    std::vector<Dag_node*> touched;  ///< those of them that have lines along their border, and nowhere else
    std::vector<Dag_node*> spared;   ///< users have left them where others were cut off

    std::vector<Dag_node*> hidden;  ///< users had hidden them before, as the soles of bosses
    /// They lay in faces of the other body, so that what is left of them tells nothing.
    std::vector<Dag_node*> flush;

    /// What users have cut off the body: all that lies in the other one, or all that lies outside. Nothing while they have cut nothing.
    std::optional<bool> isInsideGone;
    std::vector<Dag_node*> hiddenAsCut;  ///< by users then, and still so
    BesideSheet besideSheet;
    /// Once they have, that is known for good.
    void learn(const std::vector<Output<MO_Curve_on_Surface*>>& drawn,
               const std::optional<CutPart>& meant = {});

    /// It isn't, and would be by now.
    bool isToldMore(const std::vector<Output<MO_Curve_on_Surface*>>& drawn) const;

    /// Users have hidden the face since the command first came to it.
    bool isHiddenSince(const Dag_node* face) const;
    /// Users have hidden the face, as it lies where the others were cut off.
    bool isHiddenThere(const Dag_node* face, const std::vector<Output<MO_Curve_on_Surface*>>& drawn) const;
    /// Of a body that nothing was cut off, as of a box that only stands on a plate: what is left of it on one side of the other one is what
    /// stays. Nothing where users have kept something on both sides, or have hidden both.
    std::optional<CutPart> partMeant(const std::vector<Output<MO_Curve_on_Surface*>>& drawn) const;
    /// The same, but only where users have hidden something there: a sheet beside a body has halved nothing yet.
    std::optional<CutPart> partHidden(const std::vector<Output<MO_Curve_on_Surface*>>& drawn) const;
    /// Two bodies lie in each other, beside or against each other, so that nothing is there to be cut, and users have hidden what they
    /// don't want.
    bool isToldByHidden(const std::vector<Output<MO_Curve_on_Surface*>>& drawn, const UncutFaces& other,
                        const std::vector<Output<MO_Curve_on_Surface*>>& drawnOnOther) const;
    /// Lines along a border part nothing. While nothing was cut, users see them, and faces from whose lines something is made keep them.
    void meetTouched(bool isAnyCut, const std::vector<Output<MO_Curve_on_Surface*>>& drawn);

    /// What users have made of the body, as it is before the command draws anew.
    struct Former {
        std::unordered_set<const Dag_node*> leftWhole;  ///< though others were cut along their lines
        /// So little of them lay on the other side that nobody has seen it.
        std::unordered_set<const Dag_node*> leftAsSlivers;
        std::optional<CutPart> cutOff;  ///< one side of the other body, all along
        bool isOther = false;           ///< another one has taken its place
    };
    Former formerOf(const std::vector<Output<MO_Curve_on_Surface*>>& drawn) const;
    /// After that. Those that go get a line that waits there. `bodies`: for each face the first of those that it hangs together with.
    /// `meant` counts for those that nothing was cut off.
    void follow(const std::vector<FaceOfBody>& faces, const Former& former, LinesOnFaces lines,
                const std::function<std::vector<size_t>()>& bodies, const std::optional<CutPart>& meant);
    void forget(const void* record);

    /// Those that tell on which side users have cut the body. In a face that lies in one of the other body they only choose which of the two
    /// stays.
    std::vector<const MO_Curve_on_Surface*> telling(
        const std::vector<Output<MO_Curve_on_Surface*>>& drawn) const;
    /// Lines part faces that don't lie in the other body's: users cut these.
    bool isCrossed(const std::vector<Output<MO_Curve_on_Surface*>>& drawn) const;
    bool isFlush(const Dag_node* face) const;
    bool operator==(const UncutFaces&) const = default;
    template <class Io>
    void fields(Io& io) {
        io("inside", inside);
        io("outside", outside);
        io("spared", spared);
        io("touched", touched, Since(2));
        io("hidden", hidden, Since(3));
        io("isInsideGone", isInsideGone, Since(4));
        io("hiddenAsCut", hiddenAsCut, Since(4));
        io("flush", flush, Since(5));
        io("besideSheet", besideSheet, Since(6));
    }
};
