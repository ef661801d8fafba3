// By what the surfaces of a network are known again, while its curves come, go and miss each other.
#pragma once
#include <cstddef>
#include <cstdint>
#include <vector>

/// The names of the curves round a face, in ascending order.
using NetworkOutline = std::vector<int32_t>;

/// Where a curve bounds a face, by shares of it.
struct NamedStretch {
    int32_t curve = 0;
    double from = 0, to = 1;

    template <class Io>
    void fields(Io& io) {
        io("curve", curve);
        io("from", from);
        io("to", to);
    }
    bool operator==(const NamedStretch&) const = default;
};
/// Where a surface lies in the network.
struct NetworkPlace {
    std::vector<NamedStretch> round;  ///< its face, in the order of the curves' names
    int32_t part = 0;                 ///< of a face with several surfaces

    template <class Io>
    void fields(Io& io) {
        io("round", round);
        io("part", part);
    }
    bool operator==(const NetworkPlace&) const = default;
};

/// The names of the curves round it.
NetworkOutline curvesOf(const NetworkPlace& place);

struct KnownSurface {
    NetworkPlace home;       ///< it belongs there, and goes back whenever it can
    NetworkOutline last;     ///< round the face that it had last
    bool mayReturn = true;   ///< there may be a face at its home again
    bool isBuiltOn = false;  ///< others go on from it
};
constexpr size_t kNewSurface = -1;
/// Of each place, the number of the surface that comes there. One that others go on from comes nowhere else than where it lay, as long as
/// it may return.
std::vector<size_t> surfacesFor(const std::vector<NetworkPlace>& places,
                                const std::vector<KnownSurface>& known);
