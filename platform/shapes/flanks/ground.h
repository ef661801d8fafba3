// How a mesh lies beside a line on it: its tangent planes, without the noise.
#pragma once
#include <cstdint>
#include <optional>
#include <vector>

#include "meshes/meeting.h"
#include "meshes/places.h"
#include "shapes/flanks/border_line.h"

struct Ground {
    double way = 0;  ///< along the line
    qxLinear::Vector normal;
};

/// Between two of them it turns evenly.
qxLinear::Vector MS_normal_at(const std::vector<Ground>& ground, double way);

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
    struct Form {
        qxLinear::Vector normal;
        double bend = 0, rest = 0;
    };

    qxLinear::Point corner(int32_t triangle, int k) const;
    qxLinear::Vector normalOf(int32_t triangle) const;
    double distance2To(int32_t triangle, const qxLinear::Point& at) const;
    double turnAt(int32_t triangle) const;
    int32_t triangleBeside(const qxLinear::Point& at, const qxLinear::Vector& way) const;
    std::vector<Sample> samplesAround(const qxLinear::Point& at, int32_t first, double reach) const;
    static bool lay(const std::vector<Sample>& samples, const qxLinear::Vector& way, double reach,
                    Form& form);
    static std::optional<Form> formOf(const std::vector<Sample>& samples, const qxLinear::Vector& way,
                                      double reach);
    std::optional<qxLinear::Vector> normalBeside(const qxLinear::Point& at,
                                                 const qxLinear::Vector& way) const;

    const qxGeom::SortedMesh m_mesh;
    const qxGeom::MeshPlaces& m_places;
    double m_side = 0, m_noise = 0, m_reach = 0;
    double m_sharp = 0;  ///< neighbours that turn by more meet in an edge
};
