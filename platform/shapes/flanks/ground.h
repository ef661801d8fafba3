// How a mesh lies beside a line on it: its tangent planes, without the noise.
#pragma once
#include <array>
#include <cstdint>
#include <optional>
#include <vector>

#include "meshes/meeting.h"
#include "meshes/places.h"
#include "shapes/flanks/border_line.h"

/// The surface that the mesh stands for around a place: a parabola in both directions.
struct Ground {
    double way = 0;  ///< along the line
    qxLinear::Vector normal;

    qxLinear::Point at;
    qxLinear::Vector along, left, up;
    double reach = 1;
    std::array<double, 6> heights = {};

    /// How far up the surface lies from a point that is near.
    double heightOver(const qxLinear::Point& point) const;
};

/// Between two of them it turns evenly.
qxLinear::Vector MS_normal_at(const std::vector<Ground>& ground, double way);
/// The line without the mesh's noise, which jumps about the ground. What lies to one side of it, as corners of coarse meshes do, stays.
BorderLine MS_line_on_ground(const BorderLine& line, const std::vector<Ground>& ground, double noise);

class GroundReader {
 public:
    /// Learns from what lies along the line how large triangles are there, and how far off.
    GroundReader(const qxGeom::SortedMesh& mesh, const qxGeom::MeshPlaces& places, const BorderLine& line);

    double side() const { return m_side; }    ///< of triangles, in the mean
    double noise() const { return m_noise; }  ///< in the mean of squares

    /// To the left of the line, or a part of it; closer together where that turns. None where there is no mesh.
    std::vector<Ground> along(const BorderLine& line) const;

 private:
    struct Sample {
        qxLinear::Vector away;  ///< from where somebody stands; the nearest ones come first
        qxLinear::Vector normal;
        double weight, distance2;
    };
    struct Form : Ground {
        double bend = 0, rest = 0;
    };

    qxLinear::Point corner(int32_t triangle, int k) const;
    qxLinear::Vector normalOf(int32_t triangle) const;
    double distance2To(int32_t triangle, const qxLinear::Point& at) const;
    double areaOf(int32_t triangle) const;
    double widthOf(int32_t triangle) const;  ///< across its longest side
    std::vector<int32_t> trianglesNear(int32_t first) const;
    double turnAt(int32_t triangle) const;
    int32_t triangleBeside(const qxLinear::Point& at, const qxLinear::Vector& way) const;
    std::vector<Sample> samplesAround(const qxLinear::Point& at, int32_t first, double reach) const;
    static bool lay(const std::vector<Sample>& samples, const qxLinear::Vector& way, double reach,
                    Form& form);
    std::optional<Form> formOf(const std::vector<Sample>& samples, const qxLinear::Vector& way,
                               double reach) const;
    std::optional<Ground> groundBeside(const qxLinear::Point& at, const qxLinear::Vector& way) const;

    const qxGeom::SortedMesh m_mesh;
    const qxGeom::MeshPlaces& m_places;
    double m_side = 0, m_noise = 0, m_reach = 0;
    double m_sharp = 0;  ///< neighbours that turn by more meet in an edge
};
