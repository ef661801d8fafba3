/*
 * Turns a node's transform and its own curve or surface into a 64-bit number, and that number into
 * its name. Coordinates are hashed as rounded text, so that most tiny differences are gone before
 * anything is mixed. Old names and children stay out of the hash, so the order of renaming doesn't
 * matter.
 */
#include "checks/content_names.h"

#include <fmt/format.h>

#include <cstring>
#include <span>
#include <string_view>

#include "nurbs/build.h"
#include "scene/edits.h"
#include "scene/node.h"
#include "scene/places/transform.h"
#include "scene/shapes/geometry.h"

namespace {

class Hash {
 public:
    // Each value is mixed with all before it, so their order counts.
    void add(uint64_t value) { m_hash ^= value + 0x9E3779B9U + (m_hash << 6) + (m_hash >> 2); }
    /// With five digits.
    void add(double number) { add(ofBytes(fmt::format("{:.4e}", number))); }
    void add(std::span<const double> numbers) {
        // Hashed apart and added as one value, so that the borders between groups count: (1, 2),
        // (3) differs from (1), (2, 3).
        Hash of;
        for (const double number : numbers) of.add(number);
        add(of.value());
    }
    void addExactly(double number) {
        number += 0.0;  // no sign for zero
        add(ofBytes({reinterpret_cast<const char*>(&number), sizeof number}));
    }
    uint64_t value() const { return m_hash; }

 private:
    /// FNV-1a
    static uint64_t ofBytes(std::string_view bytes) {
        uint64_t hash = 0xCBF29CE484222325U;
        // Without the cast, bytes over 127 would be negative where char is signed, and give
        // another hash there.
        for (const char byte : bytes) hash = (hash ^ static_cast<unsigned char>(byte)) * 0x100000001B3U;
        return hash;
    }
    uint64_t m_hash = 0;
};

/// Where a curve's or a surface's control points are.
template <class Shape>
void addPoints(Hash& hash, const Shape& shape) {
    const auto stride = static_cast<size_t>(shape.stride());
    for (size_t i = 0; i + stride <= shape.cvs.size(); i += stride)
        hash.add(std::span(shape.cvs).subspan(i, stride));
}

uint64_t hashOf(const zq_spline& curve) {
    Hash hash;
    // Steps between knots, not the knots: 0, 1, 3 and 5, 6, 8 both give 1, 2, so a shifted
    // parameter range changes nothing.
    for (size_t i = 1; i < curve.knots.size(); ++i) hash.addExactly(curve.knots[i] - curve.knots[i - 1]);
    addPoints(hash, curve);
    return hash.value();
}

uint64_t hashOf(const zq_surface& surface) {
    Hash hash;
    for (const auto* direction : {&surface.u, &surface.v})
        for (size_t i = 1; i < direction->knots.size(); ++i)
            hash.add(direction->knots[i] - direction->knots[i - 1]);
    addPoints(hash, surface);
    return hash.value();
}

}  // namespace

uint64_t MO_content_hash(const Dag_node* node) {
    const DagTransform t = DAG_transform_get(node);
    Hash hash;
    for (const auto* triple : {&t.translation, &t.rotation, &t.scale, &t.negRotatePivot,
                               &t.rotatePivotPlusTranslation, &t.negScalePivot, &t.scalePivotPlusTranslation})
        hash.add(std::span<const double>(*triple));
    // A node with neither is hashed by its transform alone.
    if (const zq_spline* curve = DAG_get_zq_spline(node))
        hash.add(hashOf(*curve));
    else if (const zq_surface* surface = DAG_get_zq_surface(node))
        hash.add(hashOf(*surface));
    return hash.value();
}

void MO_name_by_content(Dag_node* first) {
    const auto rename = [](Dag_node* node) {
        DAG_set_name(node, fmt::format("Node_{:x}", MO_content_hash(node)).c_str());
    };
    // A start that has an instance before it is left out, as are such nodes in the walk behind it.
    if (first && !first->prevInstance) DAG_for_each_below(first, rename);
    DAG_for_each_behind(first, [&](Dag_node* node) {
        if (!node->prevInstance) rename(node);
    });
}
