// Copies that stand in rows and rings, along curves or across surfaces, and follow their originals.
#pragma once
#include <vector>

#include "commands/command.h"
#include "commands/common_move.h"
#include "commands/former_arrangements.h"
#include "commands/former_ways.h"
#include "commands/group_moves.h"
#include "commands/hand.h"
#include "commands/tolerances.h"
#include "commands/turned_grounds.h"
#include "shapes/arrays/grid_places.h"
#include "shapes/arrays/path_places.h"
#include "shapes/arrays/surface_places.h"

/// It stays with what it was made of, whatever others come and go.
struct ArrayCopy : Output<Dag_node*> {
    Dag_node *source = nullptr, *path = nullptr;  ///< null for any, as in older files
    GridSteps steps = {};                         ///< in a grid; none in older files

    template <class Io>
    void fields(Io& io) {
        io("copy", static_cast<Output<Dag_node*>&>(*this));
        io("source", source);
        io("path", path);
        io("steps", steps, Since(2));
    }
    bool operator==(const ArrayCopy&) const = default;
};

/// Surfaces below a path, and whether each was a mirror image when copies came to it. One that is mirrored without the array keeps them on
/// its outside.
struct GroundHands {
    struct Entry {
        Dag_node* node = nullptr;
        bool isMirrored = false;
        bool operator==(const Entry&) const = default;
        template <class Io>
        void fields(Io& io) {
            io("node", node);
            io("isMirrored", isMirrored);
        }
    };
    std::vector<Entry> all;

    /// `space`: of the whole array.
    bool hasChanged(const DagNodeInstance& ground, const qxLinear::AffineMatrix& space);
    void forget(const void* node) {
        std::erase_if(all, [=](const Entry& its) { return its.node == node; });
    }
    bool operator==(const GroundHands&) const = default;
    template <class Io>
    void fields(Io& io) {
        io("all", all);
    }
};

/// What all of them have in common.
template <class Kind>
struct ArrayOf : CommandOf<Kind> {
    std::vector<Input<Dag_node*>> sources;
    std::vector<ArrayCopy> copies;  ///< place by place, one of each source; behind them, some that wait
    Output<Dag_node*> group;        ///< of the copies along the first path, or of all
    Dag_node* firstPath = nullptr;
    std::vector<ArrayCopy> otherGroups;  ///< along each other one
    TurnedGrounds turnedGrounds;         ///< below the path
    GroundHands groundHands;

    template <class Io>
    void fields(Io& io) {
        io("sources", sources);
        io("copies", copies);
        io("group", group);
    }
    /// No source may lie among the copies.
    int validate() const override;
    bool replace(const CommandThing& input, const CommandThing& replacement) override;
    void onInstanced(Dag_node* node, Dag_node* instance) override;
    void forget(const void* record) override;
    bool onNewParameters(Dag_node* node, const NewParameters& parameters) override;

 protected:
    /// One copy of each source in every place, where the source's pivot comes to lie. Places are those of the world, or seen from
    /// each source.
    enum class From { World, Source };
    int put(const std::vector<qxLinear::AffineMatrix>& places, From from, const char* name,
            const std::vector<Dag_node*>& paths = {}, const std::vector<GridSteps>& steps = {});

 private:
    Dag_node* groupAlong(Dag_node* path, const char* name);
    void leaveGroupsWithout(const std::vector<Dag_node*>& paths);
    void sortCopies(const std::vector<qxLinear::AffineMatrix>& places, const std::vector<Dag_node*>& paths,
                    const std::vector<GridSteps>& steps);
    void putKeys(const Dag_node* before, Dag_node* now);
};

/// An array that is moved as a whole turns as a whole, and copies don't turn once more along its path.
struct ArraySpace {
    std::vector<ThingPlace> places;  ///< of all that it reads, in the last run
    qxLinear::AffineMatrix space;    ///< from where it was made, without a scale
    FormerArrangements<ThingPlace> former;

    void follow(std::vector<ThingPlace> now);
    /// Of copies that were worked out for where it was made.
    void bring(std::vector<qxLinear::AffineMatrix>& copies) const;
    bool operator==(const ArraySpace&) const = default;
};
template <class Io>
void fields(Io& io, ArraySpace& array) {
    io("places", array.places);
    io("space", array.space);
    io("former", array.former, Since(2));
}

struct GridArray final : LedByGroups<ArrayOf<GridArray>>, GridPlaces {
    static constexpr int kNumber = 70;

    qxLinear::AffineMatrix rowsNow;  ///< what these have done to them, without the way
    GroupMoves resultMoves;          ///< of the sources that other commands make
    qxLinear::AffineMatrix resultsNow;

    template <class Io>
    void fields(Io& io) {
        ArrayOf::fields(io);
        ::fields(io, static_cast<GridPlaces&>(*this));
        io("groupMoves", groupMoves, NotCopied, Since(2));
        io("rowsNow", rowsNow, NotCopied, Since(2));
        io("resultMoves", resultMoves, NotCopied, Since(3));
        io("resultsNow", resultsNow, NotCopied, Since(3));
    }
    int run() override;
    bool replace(const CommandThing& input, const CommandThing& replacement) override;
    const qxLinear::AffineMatrix& spaceOfResults() const { return resultsNow; }
};
extern template class CommandOf<GridArray>;

/// Curves that join are one path.
struct PathArray final : WithHand<ArrayOf<PathArray>>, PathStretch, PathPlaces {
    static constexpr int kNumber = 69;

    std::vector<Input<MoContact>> path;
    std::vector<Input<VO_Displayable*>> entities;  ///< construction entities that are copied with the sources
    std::vector<Output<VO_Displayable*>>
        entityCopies;  ///< place by place. Those too many are gone, and wait to be used again
    ArraySpace space;

    template <class Io>
    void fields(Io& io) {
        ArrayOf::fields(io);
        io("path", path);
        ::fields(io, static_cast<PathStretch&>(*this));
        ::fields(io, static_cast<PathPlaces&>(*this));
        io("entities", entities, Since(2));
        io("entityCopies", entityCopies, Since(2));
        io("space", space, NotCopied, Since(3));
        io("firstPath", firstPath, NotCopied, Since(4));
        io("otherGroups", otherGroups, Since(4));
        io("turnedGrounds", turnedGrounds, NotCopied, Since(5));
        io("hand", hand, Range(Hand::Unknown, Hand::AsSeen), NotCopied, Since(6));
        io("groundHands", groundHands, NotCopied, Since(7));
    }
    int validate() const override;
    int run() override;
    const qxLinear::AffineMatrix& spaceOfResults() const { return space.space; }

 protected:
    bool wouldChangeSides() const override { return space.space.det3x3() < 0; }

 private:
    void sortEntityCopies(size_t count);
    void putEntities(const std::vector<qxLinear::AffineMatrix>& places);
};
extern template class CommandOf<PathArray>;

/// The path lies on surfaces, and copies stand on these beside it.
struct SurfaceArray final : ArrayOf<SurfaceArray>, PathPlaces {
    static constexpr int kNumber = 71;

    std::vector<Input<MoContact>> path;
    PathStretch rows{.isByCount = true, .count = 3, .spacing = 10, .isFitted = true};
    SurfacePlaces across;  ///< u and v are those of the first surface
    ArraySpace space;
    Tolerances tolerances;
    FormerWaysOf formerWays;  ///< against the first one's u and v

    template <class Io>
    void fields(Io& io) {
        ArrayOf::fields(io);
        io("path", path);
        io("rows", rows);
        ::fields(io, static_cast<PathPlaces&>(*this));
        io("across", across);
        io("space", space, NotCopied, Since(2));
        io("firstPath", firstPath, NotCopied, Since(3));
        io("otherGroups", otherGroups, Since(3));
        io("turnedGrounds", turnedGrounds, NotCopied, Since(4));
        io("tolerances", tolerances, Since(5));
        io("formerWays", formerWays, NotCopied, Since(6));
        io("groundHands", groundHands, NotCopied, Since(6));
    }
    int validate() const override;
    int run() override;
    const qxLinear::AffineMatrix& spaceOfResults() const { return space.space; }
    bool replace(const CommandThing& input, const CommandThing& replacement) override;
    void forget(const void* record) override;
    bool onNewParameters(Dag_node* node, const NewParameters& parameters) override;

 private:
    bool followGround(Dag_node* node, const NewParameters& parameters);
};
extern template class CommandOf<SurfaceArray>;

void readFormerList(ioReadContext& io, GridArray& array);
void readFormerList(ioReadContext& io, PathArray& array);
void readFormerList(ioReadContext& io, SurfaceArray& array);
