// Where faces of two bodies lie in each other, users keep one of the two. From then on its body has the faces that stay wherever they do.
#pragma once
#include <cstddef>
#include <cstdint>
#include <utility>
#include <vector>

#include "base/fields.h"
#include "commands/new_parameters.h"

struct Dag_node;
struct MetSurface;

/// Numbers of faces that lie in each other, of the target and of the first one.
using FlushPairs = std::vector<std::pair<size_t, size_t>>;

struct FlushChoice {
    enum class Kept : uint8_t { Unknown, Target, First };
    struct Place {
        Dag_node* face = nullptr;
        double u = 0, v = 0;
        bool operator==(const Place&) const = default;
        template <class Io>
        void fields(Io& io) {
            io("face", face);
            io("u", u);
            io("v", v);
        }
    };
    Kept kept = Kept::Unknown;
    /// Where they lay in each other: one place of each pair, on both faces.
    std::vector<Place> onTarget, onFirst;

    /// Faces that look the same way.
    void note(const std::vector<MetSurface>& targets, const std::vector<MetSurface>& firsts,
              const FlushPairs& pairs, double near);
    /// What users have left there tells.
    void settle();
    /// They have left both of some pair: they are still cutting.
    bool isOpen() const;

    bool follow(const Dag_node* face, const NewParameters& now);
    void forget(const void* record);
    bool operator==(const FlushChoice&) const = default;
    template <class Io>
    void fields(Io& io) {
        io("kept", kept, Range(Kept::Unknown, Kept::First));
        io("onTarget", onTarget);
        io("onFirst", onFirst);
    }
};
