// What a curve or surface was built as: a list of attribute records, one for each piece, beside the spline that shows it.
// Each has key points (centre, start, end ...) that tools display and drag. A list hangs on the geometry's first control
// node, which owns it.
#pragma once
#include <cstdint>

#include "application/lists.h"
#include "nurbs/fwd.h"

struct Dag_node;

/// Who a key point is.
enum KeypointId : int32_t {
    KEY_CENTRE = 2,
    KEY_MIDDLE = 3,
    KEY_START = 4,
    KEY_END = 5,
    KEY_QUARTER = 6,  ///< of a full circle from the start; of an ellipse, the ends of its axes
    KEY_HALF = 7,
    KEY_THREE_QUARTERS = 8,
};

struct Keypoint : VO_ll_links<Keypoint> {
    double position[3] = {};
    int32_t id = 0;
    uint16_t flags = 0;    ///< bit 0: a mark of its maker
    uint16_t display = 0;  ///< 0x100 hides it
};

enum AttributeKind : int32_t {
    ATTRIBUTE_ARC = 1,
    ATTRIBUTE_AXIS = 2,  ///< of a revolved surface
    ATTRIBUTE_CONIC = 4,
    ATTRIBUTE_CURVE = 5,
    ATTRIBUTE_LINE = 6,
    ATTRIBUTE_PLANE = 7,
    ATTRIBUTE_GENERAL = 9,
    ATTRIBUTE_REVOLVED = 10,  ///< followed by its axis and the records of its profile
    ATTRIBUTE_CENTRE_RADIUS = 11,
    ATTRIBUTE_RECTANGLE = 12,
};

/// What all records begin with. Each kind's own fields follow in the structures below.
struct Attributes : VO_ll_links<Attributes> {
    explicit Attributes(int32_t k) : kind(k) {}
    virtual ~Attributes();
    Attributes(const Attributes&) = delete;
    Attributes& operator=(const Attributes&) = delete;

    const int32_t kind;
    int32_t second = 1;  ///< this and the next are kept for files
    uint16_t word = 0;
    Keypoint* keyPoints = nullptr;  ///< owned
};

/// The arc in model space, and in a plane of its own where `planarMatrix` isn't all zeros.
struct ArcFields {
    double planeHeight = 0;
    double radius = 0;
    double sweep = 0;  ///< degrees
    double centre[3] = {}, start[3] = {}, end[3] = {}, normal[3] = {};
    double planarCentre[2] = {}, planarStart[2] = {}, planarEnd[2] = {};
    double planarMatrix[4][4] = {};
};
struct LineFields {
    double first[3] = {}, second[3] = {};
};
/// a x² + b xy + c y² + d x + e y + f = 0 in the plane of `matrix`.
struct ConicFields {
    double coefficients[6] = {};
    double height = 0;
    double planarStart[2] = {}, planarEnd[2] = {}, planarCentre[2] = {};
    double matrix[4][4] = {};
    int32_t form = 0;  ///< 1 ellipse, 2 hyperbola, 3 parabola, 4 circle, 5 line
    // Of ellipses alone
    double centre[3] = {}, majorEnd[3] = {}, minorEnd[3] = {}, oppositeMajor[3] = {}, oppositeMinor[3] = {};
    double start[3] = {}, end[3] = {};
    double sweep = 0;  ///< radians
};
struct CurveFields {
    zq_spline* spline = nullptr;  ///< owned; null: the curve it hangs on
    uint16_t form = 0;
    uint16_t word2 = 0;
};
struct PlaneFields {
    double coefficients[4] = {};
    double centre[3] = {};
    double length = 0;
    uint16_t word2 = 0;
};
struct GeneralFields {};
struct RevolvedFields {
    double startAngle = 0, endAngle = 0;  ///< radians
};
struct CentreRadiusFields {
    double radius = 0;
    double centre[3] = {};
};
struct RectangleFields {
    double centre[3] = {};
    double edges[2][3] = {};  ///< the corners are the centre plus or minus half of each
};

template <int32_t Kind, class Fields>
struct AttributeRecord final : Attributes, Fields {
    using OwnFields = Fields;
    static constexpr int32_t kKind = Kind;
    AttributeRecord() : Attributes(Kind) {}
    ~AttributeRecord() override;
};
using ArcAttributes = AttributeRecord<ATTRIBUTE_ARC, ArcFields>;
using AxisAttributes = AttributeRecord<ATTRIBUTE_AXIS, LineFields>;
using ConicAttributes = AttributeRecord<ATTRIBUTE_CONIC, ConicFields>;
using CurveAttributes = AttributeRecord<ATTRIBUTE_CURVE, CurveFields>;
using LineAttributes = AttributeRecord<ATTRIBUTE_LINE, LineFields>;
using PlaneAttributes = AttributeRecord<ATTRIBUTE_PLANE, PlaneFields>;
using GeneralAttributes = AttributeRecord<ATTRIBUTE_GENERAL, GeneralFields>;
using RevolvedAttributes = AttributeRecord<ATTRIBUTE_REVOLVED, RevolvedFields>;
using CentreRadiusAttributes = AttributeRecord<ATTRIBUTE_CENTRE_RADIUS, CentreRadiusFields>;
using RectangleAttributes = AttributeRecord<ATTRIBUTE_RECTANGLE, RectangleFields>;

// ---- Records and lists

/// Null for a kind that has no record.
Attributes* MO_alloc_attribute(int32_t kind, int32_t second = 1);
template <class Record>
Record* MO_new_attribute() {
    return static_cast<Record*>(MO_alloc_attribute(Record::kKind));
}
void MO_free_attribute(Attributes* record);
void MO_free_attribute_list(Attributes* list);
Attributes* MO_copy_attribute_list(const Attributes* list);
/// Two records of one kind exchange what they describe, and their key points.
void MO_exchange_attribute_values(Attributes* a, Attributes* b);
/// A record gets those of a new one of its kind, which is freed.
void MO_take_attribute_values(Attributes* record, Attributes* made);

/// Appends a key point; false for a null record.
bool MO_add_key_point(Attributes* record, int32_t id, bool mark, uint16_t display, const double position[3]);
void MO_remove_key_point(Attributes* record, Keypoint* keyPoint);
Keypoint* MO_find_key_point(const Attributes* record, int32_t id);
/// Behind another one.
Keypoint* MO_next_key_point_with_id(const Keypoint* keyPoint, int32_t id);
Keypoint* MO_first_visible_key_point(const Attributes* record);
/// The node's record that the key point belongs to.
Attributes* MO_find_attribute_of_key_point(const Dag_node* node, const Keypoint* keyPoint);
/// The key point of the same role on the record at the same place of a copy of the list.
Keypoint* MO_corresponding_key_point(const Attributes* list, const Keypoint* keyPoint,
                                     const Attributes* copy);
/// The record that describes the node's curve at a parameter. Where two meet it is the later one.
Attributes* MO_attribute_at_parameter(const Dag_node* node, double t);

/// Leaves those of one role visible; null hides them all.
void MO_hide_key_points_except(Attributes* record, const Keypoint* keyPoint);
/// The end of a closed circle or ellipse stays hidden: it is the start.
void MO_show_key_points(Attributes* record);

/// Records follow a matrix (rows from the right, translation last) that scales evenly, key points and all. Radii of
/// centre-and-radius records and the edges of rectangles stay.
void MO_transform_attribute(Attributes* record, const double (*matrix)[4]);
void MO_transform_attribute_list(Attributes* list, const double (*matrix)[4]);
/// Makes free-form pieces of the arcs that couldn't follow a matrix because it scales unevenly. False for a list with something
/// else that can't.
bool MO_convert_attribute_list(Attributes** list, const double (*matrix)[4]);
void MO_transform_key_points(Attributes* record, const double (*matrix)[4]);
/// Turns a list round with the curve that it describes. False, and nothing changes, when it holds something else than arcs,
/// lines and free-form pieces.
bool MO_reverse_attribute_list(Attributes** list);

/// False for what has shrunk to nothing, such as a line whose ends meet, and for ellipses whose axes miss the centre.
bool MO_attribute_is_valid(const Attributes* record);
// The nearest one behind a record, and before it
Attributes* MO_next_valid_attribute(const Attributes* record);
Attributes* MO_prev_valid_attribute(const Attributes* record);

// ---- On nodes and splines. Operations that hang a list take it over when they answer true.

/// The node's list; null when there is none.
Attributes* MO_get_curve_attributes(const Dag_node* node);
Attributes* MO_spline_first_attribute(zq_spline* spline);
Attributes* MO_surface_first_attribute(zq_surface* surface);
// The node's list where it begins with a record of that kind
Attributes* MO_get_typed_curve_attributes(const Dag_node* node);  ///< any kind
ConicAttributes* MO_get_conic_attributes(const Dag_node* node);
LineAttributes* MO_get_line_attributes(const Dag_node* node);
RectangleAttributes* MO_get_kind12_attributes(const Dag_node* node);

bool MO_attach_attribute(zq_spline* spline, Attributes* list);
bool MO_attach_attribute(zq_surface* surface, Attributes* list);
/// The list is the caller's from then on. Null when there is none.
Attributes* MO_detach_attributes(zq_spline* spline);
/// Appends to the list that the node has. Planes and revolved surfaces hang on the node's surface, others on its spline.
bool MO_node_attach_attribute(Dag_node* node, Attributes* list, int32_t kind);
/// True also when there is nothing to copy.
bool MO_copy_node_attributes(const Dag_node* from, Dag_node* to);
/// False when there is nothing to copy.
bool MO_copy_spline_attributes(zq_spline* from, zq_spline* to);
