// Draws a mesh as a shaded picture, or with the lines that lamps over it would draw. Seen from the side and a little from the front
// and above, unless told otherwise.
#pragma once
#include <vorel/VoMesh.h>
#include <vorel/VoMeshExt.h>
#include <vorel/VoMeshNode.h>
#include <vorel/VoUniverse.h>

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstdio>
#include <limits>
#include <memory>
#include <numbers>
#include <vector>

/// All surfaces and shells that can be seen, as one mesh. It is a new node, the first one of the scene.
inline std::unique_ptr<VoMesh> meshOfScene() {
    VoMeshExt::optimizeForDraw();
    const std::unique_ptr<VoDagNode> newest(VoUniverse::firstDagNode());
    return std::unique_ptr<VoMesh>(newest->asMeshNodePtr()->mesh());
}

/// A fine net over surfaces, with their own normals: reflections show each bend, and meshes have few triangles where shapes are
/// nearly flat.
struct SurfaceNet {
    std::vector<float> points, directions;
    std::vector<int> corners;

    /// `at(u, v, point, normal)` is asked for both parameters from 0 to 1.
    template <class At>
    void add(const At& at, int steps = 200) {
        for (int j = 0; j <= steps; ++j)
            for (int i = 0; i <= steps; ++i) {
                double point[3], normal[3];
                at(double(i) / steps, double(j) / steps, point, normal);
                const int here = numberOfVertices(), below = here - steps - 1;
                points.insert(points.end(), point, point + 3);
                directions.insert(directions.end(), normal, normal + 3);
                if (i > 0 && j > 0)
                    for (const int corner : {below - 1, below, here, below - 1, here, here - 1})
                        corners.push_back(corner);
            }
    }
    int numberOfVertices() const { return static_cast<int>(points.size() / 3); }
    int numberOfTriangles() const { return static_cast<int>(corners.size() / 3); }
    const float* vertices() const { return points.data(); }
    const float* normals() const { return directions.data(); }
    const int* triangles() const { return corners.data(); }
};

struct View {
    double turn = 0.5, tilt = 0.25;  ///< in radians, about the upright axis and from the horizon
    bool reflects =
        false;  ///< lamps hang over it in rows. Their lines break at an edge, and have a kink where curvature leaps.
};

struct Picture {
    int width, height;
    View view{};
    std::vector<uint8_t> pixels = std::vector<uint8_t>(3ull * width * height, 255);       ///< white
    std::vector<double> nearest = std::vector<double>(1ull * width * height, -HUGE_VAL);  ///< what is drawn
};

/// Each pixel is the mean of several, so edges are smooth.
inline Picture smaller(const Picture& picture, int by) {
    Picture result{picture.width / by, picture.height / by, picture.view};
    for (int y = 0; y < result.height; ++y)
        for (int x = 0; x < result.width; ++x)
            for (int k = 0; k < 3; ++k) {
                int sum = 0;
                for (int i = 0; i < by * by; ++i)
                    sum +=
                        picture.pixels[3 * ((1ull * y * by + i / by) * picture.width + x * by + i % by) + k];
                result.pixels[3 * (1ull * y * result.width + x) + k] = uint8_t(sum / (by * by));
            }
    return result;
}

/// Where the vertices lie as they are seen, and how near they are.
template <class Mesh>
std::vector<double> placesSeen(const Mesh& mesh, const View& view) {
    const auto& [turn, tilt, reflects] = view;
    std::vector<double> places;
    for (int i = 0; i < mesh.numberOfVertices(); ++i) {
        const float* p = mesh.vertices() + 3 * i;
        const double x = p[0] * std::cos(turn) - p[1] * std::sin(turn);
        const double y = p[0] * std::sin(turn) + p[1] * std::cos(turn);
        const double place[] = {x, p[2] * std::cos(tilt) - y * std::sin(tilt),
                                p[2] * std::sin(tilt) + y * std::cos(tilt)};
        places.insert(places.end(), place, place + 3);
    }
    return places;
}

/// What fits into a picture: all of a mesh. Others can be drawn beside it.
struct Frame {
    double low[2] = {HUGE_VAL, HUGE_VAL}, high[2] = {-HUGE_VAL, -HUGE_VAL};
    double size = 0;  ///< of the mesh, in space

    template <class Mesh>
    Frame(const Mesh& mesh, const View& view) {
        const std::vector<double> places = placesSeen(mesh, view);
        for (size_t i = 0; i < places.size(); ++i)
            if (const size_t k = i % 3; k < 2)
                low[k] = std::min(low[k], places[i]), high[k] = std::max(high[k], places[i]);
        for (int i = 0; i < 3 * mesh.numberOfVertices(); ++i)
            size = std::max(size, 1. * std::abs(mesh.vertices()[i] - mesh.vertices()[i % 3]));
    }
    /// Pixels for a unit of length.
    double scale(const Picture& picture) const {
        return 0.9 * std::min(picture.width / (high[0] - low[0]), picture.height / (high[1] - low[1]));
    }
};

struct Corner {
    const double* place;  ///< on the picture
    const float *point, *normal;
};

constexpr double kHoops = 30;  ///< of lamps, once around

/// Which lamp is seen in a mirror there: whole numbers from one lamp to the next. They stand upright on both sides and meet above, like
/// hoops of a tunnel that is wider than the mesh is long. It runs along x, and its hoops lean: so their lines cross joints that run along
/// an axis.
inline double lampSeen(const double* point, const double* normal, const View& view, double size) {
    const double eye[] = {std::cos(view.tilt) * std::sin(view.turn),
                          std::cos(view.tilt) * std::cos(view.turn), std::sin(view.tilt)};
    const double square = normal[0] * normal[0] + normal[1] * normal[1] + normal[2] * normal[2];
    const double facing = 2 * (normal[0] * eye[0] + normal[1] * eye[1] + normal[2] * eye[2]) / square;
    double ray[3];
    for (int k = 0; k < 3; ++k) ray[k] = facing * normal[k] - eye[k];
    // From the point along the ray to the tunnel's wall.
    const double radius = 2 * size, a = std::max(ray[1] * ray[1] + ray[2] * ray[2], 1e-9);
    const double b = point[1] * ray[1] + point[2] * ray[2];
    const double c = point[1] * point[1] + point[2] * point[2] - radius * radius;
    const double way = (std::sqrt(std::max(b * b - a * c, 0.)) - b) / a;
    const double round = std::atan2(point[1] + way * ray[1], point[2] + way * ray[2]);
    return 4 * (point[0] + way * ray[0]) / size + kHoops * round / (2 * std::numbers::pi);
}

inline void drawTriangle(const Corner& a, const Corner& b, const Corner& c, double size, double tone,
                         Picture& picture) {
    // Twice the area between two sides; above 0 when they turn to the left.
    const auto area = [](const double* from, const double* to, double x, double y) {
        return (to[0] - from[0]) * (y - from[1]) - (to[1] - from[1]) * (x - from[0]);
    };
    const auto shareOfSide = [](const double* from, const double* to, double x, double y) {
        const double side[] = {to[0] - from[0], to[1] - from[1]};
        const double along = (x - from[0]) * side[0] + (y - from[1]) * side[1];
        return std::clamp(along / (side[0] * side[0] + side[1] * side[1]), 0., 1.);
    };
    const double whole = area(a.place, b.place, c.place[0], c.place[1]);
    if (whole == 0) return;
    // Seen from behind, its normals point away.
    double upright = 0;
    for (int k = 0; k < 3; ++k) {
        const int l = (k + 1) % 3, m = (k + 2) % 3;
        upright += (a.normal[k] + b.normal[k] + c.normal[k]) *
                   ((b.point[l] - a.point[l]) * (c.point[m] - a.point[m]) -
                    (b.point[m] - a.point[m]) * (c.point[l] - a.point[l]));
    }
    const double side = (upright > 0) == (whole > 0) ? -1 : 1;
    // Half a pixel beyond each side: neighbours that don't share their corners leave no holes.
    const auto slack = [&](const double* from, const double* to) {
        return 0.5 * std::hypot(to[0] - from[0], to[1] - from[1]) / std::abs(whole);
    };
    const double slackW = slack(a.place, b.place), slackV = slack(c.place, a.place),
                 slackU = slack(b.place, c.place);
    // Lines too fine for the picture are left out: lamps over a car say nothing about its sides.
    double contrast = 1;
    if (picture.view.reflects) {
        const auto lamp = [&](const Corner& corner) {
            double normal[] = {corner.normal[0], corner.normal[1], corner.normal[2]};
            const double point[] = {corner.point[0], corner.point[1], corner.point[2]};
            return lampSeen(point, normal, picture.view, size);
        };
        const auto from = [atA = lamp(a)](double there) { return std::remainder(there - atA, kHoops); };
        const double toB = from(lamp(b)), toC = from(lamp(c));
        const double slopeX = (toB * (c.place[1] - a.place[1]) - toC * (b.place[1] - a.place[1])) / whole;
        const double slopeY = (toC * (b.place[0] - a.place[0]) - toB * (c.place[0] - a.place[0])) / whole;
        contrast = std::clamp(0.1 / std::hypot(slopeX, slopeY) - 0.5, 0., 1.);
    }
    const auto [left, right] = std::minmax({a.place[0], b.place[0], c.place[0]});
    const auto [low, high] = std::minmax({a.place[1], b.place[1], c.place[1]});
    for (int y = std::max(0, int(low)); y <= std::min(picture.height - 1, int(high) + 1); ++y)
        for (int x = std::max(0, int(left)); x <= std::min(picture.width - 1, int(right) + 1); ++x) {
            double w = area(a.place, b.place, x, y) / whole, v = area(c.place, a.place, x, y) / whole;
            double u = 1 - v - w;
            if (u < -slackU || v < -slackV || w < -slackW) continue;
            // Beyond a side it is as deep as where that is nearest: else what is seen from its edge, or is very slender, would come through
            // its neighbours.
            if (w < 0)
                v = shareOfSide(a.place, b.place, x, y), u = 1 - v, w = 0;
            else if (v < 0)
                u = shareOfSide(c.place, a.place, x, y), w = 1 - u, v = 0;
            else if (u < 0)
                w = shareOfSide(b.place, c.place, x, y), v = 1 - w, u = 0;
            const double depth = u * a.place[2] + v * b.place[2] + w * c.place[2];
            const size_t pixel = 1ull * y * picture.width + x;
            if (depth <= picture.nearest[pixel]) continue;
            picture.nearest[pixel] = depth;
            // A lamp above the viewer's left shoulder.
            const double turn = picture.view.turn - 0.35;
            const double kLight[] = {0.66 * std::sin(turn), 0.66 * std::cos(turn), 0.75};
            double light = 0, point[3], normal[3];
            for (int k = 0; k < 3; ++k) {
                point[k] = u * a.point[k] + v * b.point[k] + w * c.point[k];
                normal[k] = u * a.normal[k] + v * b.normal[k] + w * c.normal[k];
                light += kLight[k] * normal[k];
            }
            light = std::pow((1 + side * light) / 2, 1.7);  // soft: what lies in the shade has a shape, too
            if (contrast > 0 && picture.view.reflects) {
                const double lines = std::clamp(
                    0.5 + 2 * std::sin(2 * std::numbers::pi * lampSeen(point, normal, picture.view, size)),
                    0., 1.);
                light = std::lerp(light, lines, contrast);
            }
            for (int k = 0; k < 3; ++k)
                picture.pixels[3 * pixel + k] = uint8_t(tone * (60 + 170 * light - 12 * (2 - k)));
        }
}

/// As a BMP file, which everything can show. False when the disk refuses.
inline bool save(const Picture& picture, const char* fileName) {
    const uint32_t size = uint32_t(picture.pixels.size()), width = picture.width, height = picture.height;
    const uint32_t header[] = {54 + size, 0, 54, 40, width, height, 1 | 24 << 16, 0, size, 0, 0, 0, 0};
    std::FILE* file = std::fopen(fileName, "wb");
    if (!file) return false;
    const bool done = std::fwrite("BM", 2, 1, file) == 1 &&
                      std::fwrite(header, sizeof header, 1, file) == 1 &&
                      std::fwrite(picture.pixels.data(), size, 1, file) == 1;
    return std::fclose(file) == 0 && done;
}

/// The tone is 1 for paint, and less for what is darker.
template <class Mesh>
void draw(const Mesh& mesh, const Frame& frame, Picture& picture, double tone = 1) {
    std::vector<double> places = placesSeen(mesh, picture.view);
    const double size[] = {1. * picture.width, 1. * picture.height};
    const double scale = frame.scale(picture);
    for (size_t i = 0; i < places.size(); i += 3)
        for (const int k : {0, 1})
            places[i + k] = size[k] / 2 + (places[i + k] - (frame.low[k] + frame.high[k]) / 2) * scale;
    const auto corner = [&](int vertex) {
        return Corner{&places[3 * vertex], mesh.vertices() + 3 * vertex, mesh.normals() + 3 * vertex};
    };
    for (int t = 0; t < mesh.numberOfTriangles(); ++t) {
        const int* corners = mesh.triangles() + 3 * t;
        drawTriangle(corner(corners[0]), corner(corners[1]), corner(corners[2]), frame.size, tone, picture);
    }
}

constexpr int kFiner = 3;  ///< pictures are drawn so much larger first

/// False when the disk refuses.
template <class Mesh>
bool writePicture(const Mesh& mesh, const char* fileName, int width = 1200, int height = 600,
                  const View& view = {}) {
    Picture picture{kFiner * width, kFiner * height, view};
    draw(mesh, Frame(mesh, view), picture);
    return save(smaller(picture, kFiner), fileName);
}
