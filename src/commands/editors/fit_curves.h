// Free curves laid along one that lies on a surface, or anywhere: it is divided into segments, and each has a curve of its own with as
// few spans as its user wants.
#pragma once
#include <vector>

#include "commands/command.h"
#include "commands/moved_results.h"

/// A stretch of the reference, by shares of its parameters: it stays where it is when that gets another shape.
struct FitSegment {
    double from = 0, to = 1;
    int32_t degree = 3, spans = 1;
    Output<Dag_node*> curve{};
    OwnShape<zq_spline> fit{};  ///< in the world. Users may bend the inside of what was made of it

    bool operator==(const FitSegment&) const = default;
    template <class Io>
    void fields(Io& io) {
        io("from", from, Range(0., 1.));
        io("to", to, Range(0., 1.));
        io("degree", degree, Range(1, 31));
        io("spans", spans, Range(1, 10000));
        io("curve", curve);
        io("fit", fit);
    }
};

struct FitCurves final : CommandOf<FitCurves>, WatchesResults {
    static constexpr int kNumber = 63;

    Input<MoContact> reference;
    std::vector<FitSegment> segments{{}};  ///< in the order of the reference; there may be gaps

    template <class Io>
    void fields(Io& io) {
        io("reference", reference);
        io("segments", segments, MayGo);
    }

    /// The segment in which a place lies. In a gap, with `fills`, a new one takes all of that; else the next one, -1 behind the last.
    int locate(double share, bool fills);
    /// Moves the start or the end of a segment, as far as its neighbours and its own length let it.
    double moveEnd(int segment, bool isEnd, double share);
    /// Into two of the same kind. False next to its ends.
    bool split(double share);

    /// Its curves keep their ends, whoever moves them.
    void declare() override;
    int run() override;
    bool onDagDeleted(Dag_node* node) override;
};
extern template class CommandOf<FitCurves>;
void readFormerList(ioReadContext& io, FitCurves& fit);
