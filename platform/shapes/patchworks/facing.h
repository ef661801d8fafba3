// Where faces lie next to a line: strips that close the gap between both start there.
#pragma once
#include <optional>
#include <span>
#include <vector>

#include "nurbs/build.h"
#include "nurbs/closest/closest.h"
#include "nurbs/faces/region.h"
#include "shapes/joints/joints.h"
#include "shapes/patchworks/contact_lines.h"

/// Reads the faces, those on the line's other side and the line, which have to stay as they are for as long.
class FacingFaces {
 public:
    /// `setback`: so far before the nearest places, seen from the faces. These are one ground, whichever way each is turned, where their
    /// edges lie `together`.
    FacingFaces(std::span<const zq_face* const> faces, std::span<const zq_face* const> others,
                const Joint& line, double setback, double together);

    /// Where the line runs over the faces, far from their border, they end at it, and what lies towards the others goes. Else strips would
    /// have to come back below them.
    void endAtLine() { m_endsAtLine = true; }
    bool endsAtLine() const { return m_endsAtLine; }

    /// How far they are from the line, at most; infinite where there are none.
    double gap() const { return m_gap; }
    /// The line is drawn on them, or nearly so: somewhere it runs farther inside of their border than it is off, seen from the middle
    /// between them and the others.
    bool areCrossed(const FacingFaces& others) const;
    /// Wherever the line runs beside them it lies on them, however far it goes on beyond their ends.
    bool reachLine(double tolerance) const;
    /// They go on behind the line, as where that lies on them and is no border. It has to end them.
    bool passLine(double tolerance) const;
    /// It has to be gone before this is.
    Joint joint() const;
    /// Where strips take over, over the line's shares: none along borders, nothing where that can't be told. `isRough` becomes true
    /// where one takes too many spans: it is off by more than the tolerance, or missing.
    std::optional<std::vector<FaceLine>> lines(double tolerance, bool& isRough) const;

 private:
    /// Why a place lies on a border: there is less room than the setback, or the line goes on beyond the faces.
    enum class Hold { None, Room, End };
    struct Place {
        int face = -1;
        double uv[2] = {};
        qxLinear::Point at;
        qxLinear::Vector towards;  ///< the line, along the face
        Hold hold = Hold::None;
    };
    std::optional<Place> at(double share) const;
    /// How the line runs there; 0 where that can't be told.
    qxLinear::Vector wayAt(double share) const;
    std::optional<Place> across(const qxLinear::Point& there, const qxLinear::Vector& along) const;
    /// Along the line until it lies straight across it, as far as `find` finds places beside points.
    static std::optional<Place> slid(std::optional<Place> place, const qxLinear::Point& there,
                                     const qxLinear::Vector& along, const auto& find);
    /// The line goes on where the faces have ended.
    static bool isBeyond(const Place& place, const qxLinear::Point& there, const qxLinear::Vector& along);
    /// Off the face towards a line beside it, straight across that and along the face. 0 where the line runs above or below.
    qxLinear::Vector outwards(const Place& place, const qxLinear::Point& there,
                              const qxLinear::Vector& along) const;
    /// There is no more of the face towards the others.
    bool isOnBorder(const Place& place, const qxLinear::Point& there, const qxLinear::Vector& along) const;
    /// The line runs over the face: strips leave that from its border nevertheless, where one is about as near. Of two, the one that faces
    /// the others counts.
    std::optional<Place> borderBeside(const Place& place, const qxLinear::Point& there,
                                      const qxLinear::Vector& along) const;
    /// To the left of a way along the line, seen from above the faces.
    std::optional<Place> borderAhead(Place last, const qxLinear::Point& there,
                                     const qxLinear::Vector& along) const;
    /// Straight above or below the line, on the faces' side of it.
    std::optional<Place> aboveLine(Place place, const qxLinear::Point& there,
                                   const qxLinear::Vector& along) const;
    std::optional<Place> nearest(const qxLinear::Point& point) const;
    /// Made once, for thousands of places.
    struct Search {
        explicit Search(const zq_face* its);

        const zq_face* face;
        nurbs::SurfaceSearch onSurface;
        nurbs::Region region;
        bool isTurned = false;  ///< against the first one
    };
    /// The normal on the side where the first face has its own.
    qxLinear::Vector upAt(const Place& place) const;
    static std::optional<Place> nearestOn(const std::vector<Search>& faces, const qxLinear::Point& point);
    Hold holdAt(double share) const;
    /// Where borders begin or cease to hold them, or others do, the places turn off at an angle.
    std::vector<Crossing> turns() const;

    const std::span<const zq_face* const> m_faces;
    std::vector<Search> m_onFaces, m_onOthers;
    bool m_endsAtLine = false;
    const Joint& m_line;
    const double m_setback;
    double m_gap;
};
