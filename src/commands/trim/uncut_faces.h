// Faces of a body that another one doesn't meet. Who unites bodies, cuts them out of each other or halves them leaves nothing of a body
// on one side of the other: a face that comes to lie there as a whole goes like those that were cut, and is back once it lies elsewhere.
#pragma once
#include <cstdint>
#include <functional>
#include <optional>
#include <unordered_set>
#include <vector>

struct CutPart;
struct Dag_node;
struct MO_Curve_on_Surface;
template <class T>
struct Output;

/// One of the surfaces of a group that a command draws on.
struct FaceOfBody {
    Dag_node* node;
    /// Whether all of it lies in what cuts the others. Told where nothing is drawn.
    std::optional<bool> isInside;
    size_t cutter = 0;  ///< the input that it lies next to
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
    std::vector<Dag_node*> spared;           ///< users have left them where others were cut off

    /// Before the command draws anew: the faces with lines that nothing was cut along, while something was along others.
    static std::unordered_set<const Dag_node*> leftWhole(
        const std::vector<Output<MO_Curve_on_Surface*>>& drawn);
    /// After that. Those that go get a line that waits there. `bodies`: for each face the first of those that it hangs together with.
    void follow(const std::vector<FaceOfBody>& faces,
                const std::unordered_set<const Dag_node*>& wereLeftWhole, LinesOnFaces lines,
                const std::function<std::vector<size_t>()>& bodies);
    void forget(const void* record);

    bool operator==(const UncutFaces&) const = default;
    template <class Io>
    void fields(Io& io) {
        io("inside", inside);
        io("outside", outside);
        io("spared", spared);
    }
};
