// New geometry for a place that holds some, and the way back.
#pragma once
#include <cstddef>
#include <optional>

#include "nurbs/fwd.h"
#include "scene/shapes/few_numbers.h"

/// Either lends its values to the object that is there, which keeps its identity and its control nodes, or takes its
/// place. Every second exchange restores what was.
class GeometryChange {
 public:
    /// Takes the geometry over. Lending needs an object of the same make in the place.
    GeometryChange(zq_ob* geometry, bool lends);
    /// Other control vertices for the object that is there.
    explicit GeometryChange(FewNumbers cvs) : m_few(std::move(cvs)) {}
    ~GeometryChange();
    GeometryChange(const GeometryChange&) = delete;
    GeometryChange& operator=(const GeometryChange&) = delete;

    void exchange(zq_ob*& place);

    bool lends() const { return m_lends; }
    /// Null when only a few numbers are kept.
    const zq_ob* geometry() const { return m_geometry; }
    size_t bytes() const;

    /// Objects that differ in their values at most.
    static bool haveSameMake(const zq_ob* a, const zq_ob* b);

 private:
    void keepFewNumbers(const zq_ob* place);

    zq_ob* m_geometry = nullptr;
    std::optional<FewNumbers> m_few;  ///< control vertices, in place of geometry that lends no more
    bool m_lends = true;
};
