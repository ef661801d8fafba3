// What the algorithms of soft modifications note down for themselves between two uses: for vertices that slide on a surface, and for those
// that go along its normals and parameters. Nobody else reads it.
#pragma once
#include <array>
#include <vector>

#include "base/fields.h"
#include "base/linear/matrix.h"
#include "scene/places/instance.h"

namespace qxDMA::SoftMod {

/// A place and a direction for one control vertex.
struct WorkEntry {
    int32_t u = 0, v = 0;  ///< as in `qxDMD::SoftMod::CVKey`
    qxLinear::Point place{0., 0., 0.};
    qxLinear::Vector direction{0., 0., 0.};
    bool operator==(const WorkEntry&) const = default;
};
template <class Io>
void fields(Io& io, WorkEntry& entry) {
    io("u", entry.u);
    io("v", entry.v);
    io("place", entry.place);
    io("direction", entry.direction);
}

struct SlideDescription {
    struct Work {
        DagNodeInstance object;
        std::vector<WorkEntry> entries;

        template <class Io>
        void fields(Io& io) {
            io("object", object);
            io("entries", entries);
        }
    };
    double value = 0;
    std::vector<Work> all;

    template <class Io>
    void fields(Io& io) {
        io("value", value);
        io("all", all);
    }
};

/// By the order of what it holds, as nobody but the algorithm knows what for.
struct NUVCVRecord {
    std::array<double, 2> a = {};
    std::array<double, 4> b = {}, c = {};
    double d = 0;
    std::array<double, 3> e = {}, f = {};
    std::array<double, 4> g = {}, h = {}, i = {};
    bool j = false;
    std::array<double, 3> k = {};
    int32_t m = 0;
    bool operator==(const NUVCVRecord&) const = default;
};
template <class Io>
void fields(Io& io, NUVCVRecord& record) {
    io("a", record.a);
    io("b", record.b);
    io("c", record.c);
    io("d", record.d);
    io("e", record.e);
    io("f", record.f);
    io("g", record.g);
    io("h", record.h);
    io("i", record.i);
    io("j", record.j);
    io("k", record.k);
    io("m", record.m);
}

struct NUVDescription {
    struct Work {
        DagNodeInstance object;
        qxLinear::AffineMatrix first, second;
        std::array<bool, 3> flags = {};
        std::vector<NUVCVRecord> records;
        std::vector<WorkEntry> entries;

        template <class Io>
        void fields(Io& io) {
            io("object", object);
            io("first", first);
            io("second", second);
            io("flags", flags);
            io("records", records);
            io("entries", entries);
        }
    };
    double value = 0;
    int32_t mode = 0;
    std::vector<Work> all;

    template <class Io>
    void fields(Io& io) {
        io("value", value);
        io("mode", mode);
        io("all", all);
    }
};

}  // namespace qxDMA::SoftMod
