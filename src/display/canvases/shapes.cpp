/*
 * Turns drawn corners and curves of the scene into lines in canvas pixels, and paints what they
 * enclose over the layers. Curves are copied, joined by their reflections, cut where those of
 * other nodes cross them, then projected and sampled into chains, whose gaps can be closed.
 * SID_seen finds the shapes among the dependents of the canvas's plane, gathers those of one layer
 * in one picture and composites a copy of the stack, so the stored painting stays as it is.
 */
#include "display/canvases/shapes.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <map>

#include "application/tolerances.h"
#include "base/finite.h"
#include "display/canvases/sight.h"
#include "display/entities/planes.h"
#include "display/entities/shown.h"
#include "nurbs/boxes.h"
#include "nurbs/build.h"
#include "nurbs/records.h"
#include "render/textures/prepared.h"
#include "scene/layers/layers.h"
#include "scene/shapes/vertices.h"
#include "scene/symmetry/symmetry_upkeep.h"
#include "shading/shader_entries.h"
#include "shading/textures/file_names.h"
#include "shapes/curves/samples.h"
#include "shapes/curves/segments.h"

using qxLinear::AffineMatrix;
using qxLinear::Point;
using qxLinear::Point2;
using qxLinear::ProjMatrix;

SID_Shape::SID_Shape(VO_Displayable* plane, std::vector<MoContact> curves, std::vector<double> places)
    : DISP_ContactMeasure(std::move(curves)), picked(std::move(places)) {
    // The plane is support 0: outline finds its canvas through it, and the shape turns up among
    // the plane's dependents.
    supports = {{plane, false}};
}

// ---- Curves of the scene

namespace {

struct Curve {
    ZqOwned<zq_spline> spline;
    const Dag_node* node;
    double picked;
};

/// With the reflections of those that are shown reflected.
std::vector<Curve> curvesOf(const SID_Shape& shape) {
    // Reflections are gathered apart and appended at the end, so the curves themselves come first,
    // in the order of the contacts. A contact that yields no curve is passed over.
    std::vector<Curve> curves, reflections;
    for (size_t i = 0; i < shape.contacts().size(); ++i) {
        const MoContact& contact = shape.contacts()[i];
        const zq_spline* const spline = contact.xyzCurve(true);
        if (!spline) continue;
        // Without a picked place the middle of the range counts: 2 for a curve from 0 to 4. The
        // index is that of the contact, so skipped contacts don't shift the places of later ones.
        const double picked =
            i < shape.picked.size() ? shape.picked[i] : (spline->start() + spline->end()) / 2;
        const auto add = [&](std::vector<Curve>& to, const AffineMatrix& matrix) {
            to.push_back({ZqOwned<zq_spline>(MO_copy_spline_transformed(spline, matrix, false)),
                          contact.node(), picked});
        };
        // The empty matrix leaves the curve where it is; this makes a copy that the list owns.
        add(curves, {});
        Point origin;
        qxLinear::Vector normal;
        if (MO_symm_state(contact.node()) == SymmetryState::None ||
            !LY_get_symmetry_plane(LY_node_layer_number(contact.node()), origin.data(), normal.data()))
            continue;
        AffineMatrix mirror;
        mirror.mirror({origin, qxLinear::Normal(normal)});
        add(reflections, mirror);
        // A curve that coincides with its reflection, within the fit tolerance, would put the same
        // line into the outline twice. A negative answer doesn't count as coinciding.
        const double apart = MC_apart_at_most(reflections.back().spline.get(), spline);
        if (apart >= 0 && apart <= get_crv_fit_tolerance()) reflections.pop_back();
    }
    std::ranges::move(reflections, std::back_inserter(curves));
    return curves;
}

/// What counts of a curve, for the curves of other nodes may cut it.
ZqOwned<zq_spline> pieceOf(const Curve& curve, const std::vector<Curve>& all) {
    std::vector<double> cuts;
    const zq_mmbox* const box = zq_box(curve.spline.get());
    for (const Curve& other : all) {
        // Curves of one node don't cut each other, and neither do a curve and its own reflection,
        // which carry the same node. The boxes are compared first to spare the intersection for
        // curves that are far apart.
        if (other.node == curve.node ||
            !zq_box_Xover(box, zq_box(other.spline.get()), 3, get_crv_fit_tolerance()))
            continue;
        const MO_CurveMeeting meeting =
            MO_intersect_curves_scaled(curve.spline.get(), other.spline.get(), get_crv_fit_tolerance());
        // t1 is the parameter on the curve that is being cut, which was passed first; picked is a
        // parameter of the same curve.
        for (const zq_ccxd& hit : meeting.hits) cuts.push_back(hit.t1);
    }
    std::ranges::sort(cuts);
    // With cuts at 1, 3 and 7 and a picked place of 4, the piece from 3 to 7 is left. The result
    // can be null; outline then takes the whole curve.
    return ZqOwned<zq_spline>(MC_piece_between_cuts(curve.spline.get(), curve.picked, cuts));
}

// ---- Lines in pixels

using Chain = std::vector<Point2>;

Chain seenBy(const ProjMatrix& toPixels, const zq_spline& spline, int inSpan) {
    const zq_cpl samples = MC_cpl_sample_bs(&spline, inSpan);
    Chain chain;
    for (int i = 0; i < samples.count(); ++i) {
        const Point pixel = Point(samples.point(i)) * toPixels;
        // A point that the projection sends to infinity is left out, and its neighbours get
        // joined. The chain may end up with fewer than two points, which outline sorts out.
        if (qx::areFinite(pixel.data(), 2)) chain.emplace_back(pixel[0], pixel[1]);
    }
    return chain;
}

/// So many samples that what bends between them is no more than a tenth of a pixel.
Chain seenBy(const ProjMatrix& toPixels, const zq_spline& spline) {
    constexpr int kFew = 8, kMost = 400;
    const Chain rough = seenBy(toPixels, spline, kFew);
    double length = 0;
    for (size_t i = 1; i < rough.size(); ++i) length += distance(rough[i - 1], rough[i]);
    // A quarter circle of length L in n pieces sags by about L * pi / (16 * n * n), which is 0.098
    // pixels where n * n is 2 * L. A length of 5000 pixels asks for 100 samples a span; up to 32
    // pixels the rough chain is enough. The length is that of the whole curve, so one with several
    // spans gets more than it needs.
    const double wanted = std::sqrt(2 * length);  // a span that turns by a right angle needs as many
    return wanted > kFew ? seenBy(toPixels, spline, int(std::min<double>(wanted, kMost))) : rough;
}

/// Each loose end gets a straight line to the nearest one behind it that is still free: two that touch find each other.
void closeGaps(const std::vector<Chain>& chains, std::vector<PaintLine>& lines) {
    // Chains must not be empty here, since their first and last points are read. One whose ends
    // lie within this distance counts as closed and adds no ends.
    constexpr double kClosed = 1e-3;  // pixels
    std::vector<Point2> ends;
    for (const Chain& chain : chains)
        if (distance(chain.front(), chain.back()) > kClosed)
            ends.insert(ends.end(), {chain.front(), chain.back()});
    while (!ends.empty()) {
        const Point2 end = ends.front();
        // Ends come in pairs and leave in pairs, so there is a second one whenever there is a
        // first. A single open chain is closed by a line between its own two ends.
        const auto next = std::min_element(
            ends.begin() + 1, ends.end(),
            [&](const Point2& a, const Point2& b) { return distance(a, end) < distance(b, end); });
        lines.push_back({end, *next});
        // The later one goes first: erasing the front would make its iterator invalid.
        ends.erase(next);
        ends.erase(ends.begin());
    }
}

}  // namespace

std::vector<PaintLine> SID_Shape::outline(bool closed) const {
    DISP_settle(this);
    const SID_Canvas* const canvas = SID_canvas_of(support(0));
    if (!canvas || !areThere()) return {};
    // The first chain is kept for the drawn corners, which are in pixels already and need no
    // projection. For a shape made of curves it stays empty and is erased below.
    std::vector<Chain> chains(1);
    for (const Point& corner : drawn) chains[0].emplace_back(corner[0], corner[1]);
    const ProjMatrix toPixels = SID_projection(*canvas);
    const std::vector<Curve> curves = curvesOf(*this);
    for (const Curve& curve : curves) {
        const ZqOwned<zq_spline> piece = pieceOf(curve, curves);
        chains.push_back(seenBy(toPixels, piece ? *piece : *curve.spline));
    }
    // This has to come before closeGaps, which reads both ends of what is left.
    std::erase_if(chains, [](const Chain& chain) { return chain.size() < 2; });
    std::vector<PaintLine> lines;
    for (const Chain& chain : chains)
        for (size_t i = 1; i < chain.size(); ++i) lines.push_back({chain[i - 1], chain[i]});
    // Drawn corners don't repeat the first one: (0,0), (10,0), (10,10) give two lines, and the
    // third, between (0,0) and (10,10), comes from here.
    if (closed) closeGaps(chains, lines);
    return lines;
}

// ---- On canvases

namespace {

// The list takes ownership, and the pointer that is returned doesn't own the shape. Null when the
// list doesn't take it. Without a name, the shape keeps what it has.
SID_Shape* add(std::unique_ptr<SID_Shape> shape, const char* name) {
    VO_Displayable* const added = DISP_add_to_list(std::move(shape));
    if (!added) return nullptr;
    // Through the base pointer this is the layer of the displayable, not the identifier of the
    // same name in SID_Shape, which hides it.
    added->layer = added->support(0)->layer;  // it is seen where its canvas is
    if (name && *name) DISP_set_name(added, name);
    return static_cast<SID_Shape*>(added);
}

std::vector<PaintLine> borderOf(const PaintPicture& picture) {
    const double right = picture.width(), top = picture.height();
    return {{{0, 0}, {right, 0}}, {{right, 0}, {right, top}}, {{right, top}, {0, top}}, {{0, top}, {0, 0}}};
}

void paint(const SID_Shape& shape, PaintPicture& picture) {
    std::vector<PaintLine> lines = shape.outline();
    if (lines.empty()) return;
    // The stroke is copied before the border joins the lines, or an inverse shape would be stroked
    // along the edge of the canvas too.
    const std::vector<PaintLine> stroke = shape.strokeIsOpen ? shape.outline(false) : lines;
    constexpr double kFar = std::numeric_limits<double>::max();
    Point2 from(kFar, kFar), to(-kFar, -kFar);
    for (const PaintLine& line : lines)
        for (const Point2& end : {line.from, line.to})
            for (int i = 0; i < 2; ++i) from[i] = std::min(from[i], end[i]), to[i] = std::max(to[i], end[i]);
    // The extent is taken before the border is added, so a texture keeps the size of the shape
    // even when its outside is filled. At least one pixel keeps a flat shape from dividing by 0.
    const double across = std::max(to[0] - from[0], 1.0), up = std::max(to[1] - from[1], 1.0);
    const AR_PreparedMap fill(shape.fill);
    const auto level = [](float value) { return uint8_t(std::lround(std::clamp(value, 0.0F, 255.0F))); };
    if (shape.isInverse) std::ranges::copy(borderOf(picture), std::back_inserter(lines));
    // Places are given as shares of the extent: with a shape from 100 to 300, x = 150 becomes
    // 0.25, and a pixel is 1/200 wide. Colors count up to 255 but opacity up to 1, so 0.5 is
    // stored as 128. Alpha comes from the opacity alone.
    PNT_fill(picture, lines, [&](double x, double y) {
        const AR_Rgba color = fill.at(float((x - from[0]) / across), float((y - from[1]) / up),
                                      float(1 / across), float(1 / up), {});
        return PaintPixel{level(color[0]), level(color[1]), level(color[2]), level(255 * shape.opacity)};
    });
    // Painted after the fill, so that it lies on top of it.
    PNT_stroke(picture, stroke, shape.strokeWidth, [&](double, double) { return shape.strokeColor; });
}

/// What the shapes on a layer are painted over. A mask stays what it was; others get a picture above them.
PaintPicture groundOn(const LayerStack& painting, const qxOS::Uuid& id) {
    // The stack starts without layers, so for an image layer, or an identifier that isn't found,
    // the shapes get a ground of their own. A mask's offset is worked into the composite, which is
    // why SID_seen sets it to 0 later.
    LayerStack ground(painting.width, painting.height);
    for (const PaintLayer& layer : painting.layers)
        if (layer.handle.item == id && layer.mode != PaintMode::Image) {
            PNT_add_layer(ground, "", layer.picture);
            std::ranges::copy(layer.offset, ground.layers.back().offset);
        }
    return PNT_composite(ground);
}

}  // namespace

SID_Shape* SID_add_shape(SID_Canvas* canvas, const char* name, std::vector<MoContact> curves,
                         std::vector<double> picked) {
    const auto isThere = [](const MoContact& each) {
        return each.node() && each.isValid() && each.hasPlace();
    };
    // One contact that fails refuses the whole shape. The places may be fewer than the curves;
    // curvesOf fills in for those that are missing.
    if (!canvas || !canvas->plane || curves.empty() || !std::ranges::all_of(curves, isThere)) return nullptr;
    return add(std::make_unique<SID_Shape>(canvas->plane, std::move(curves), std::move(picked)), name);
}

SID_Shape* SID_add_shape(SID_Canvas* canvas, const char* name, std::vector<Point> corners) {
    constexpr size_t kFewest = 3;
    // Two coordinates are tested, for outline reads no more of a corner.
    const auto isPlace = [](const Point& each) { return qx::areFinite(each.data(), 2); };
    if (!canvas || !canvas->plane || corners.size() < kFewest || !std::ranges::all_of(corners, isPlace))
        return nullptr;
    auto shape = std::make_unique<SID_Shape>(canvas->plane, std::vector<MoContact>(), std::vector<double>());
    shape->drawn = std::move(corners);
    return add(std::move(shape), name);
}

std::vector<SID_Shape*> SID_shapes(const SID_Canvas& canvas) {
    std::vector<SID_Shape*> shapes;
    if (canvas.plane)
        for (VO_Displayable* each : canvas.plane->dependents)
            if (each->kind() == DISP_SHAPE && DISP_is_there(each))
                shapes.push_back(static_cast<SID_Shape*>(each));
    return shapes;
}

IR_ShaderEntry SID_entry_of(const AR_ColorMap& fill) {
    IR_ShaderEntry entry;
    entry.kind = IR_RenderInfoType::Texture;
    // The entry borrows the texture, so the fill must outlive it. A fill without a texture gives a
    // null record, which callers have to test.
    entry.record = fill.texture.get();
    return entry;
}

// Hidden shapes are visited as well. Names are passed by reference, so what the function writes
// lands in the layer or in the texture's record.
void SID_each_file_name(const std::function<void(std::string&)>& visit) {
    for (SID_Canvas* canvas = SID_first(); canvas; canvas = SID_next(canvas)) {
        for (PaintLayer& layer : canvas->painting.layers)
            if (!layer.sourceFile.empty()) visit(layer.sourceFile);
        for (const SID_Shape* shape : SID_shapes(*canvas)) {
            const IR_ShaderEntry fill = SID_entry_of(shape->fill);
            if (fill.record) Ir_each_file_name(&fill, visit);
        }
    }
}

PaintPicture SID_seen(const SID_Canvas& canvas) {
    std::map<qxOS::Uuid, PaintPicture> painted;  // by the layers that the shapes lie on
    for (const SID_Shape* shape : SID_shapes(canvas))
        if (!DISP_is_hidden(shape)) {
            const qxOS::Uuid layer(shape->layer);
            // The first shape on a layer prepares the ground; later ones are painted over it in
            // the order of SID_shapes.
            const auto [picture, isNew] = painted.try_emplace(layer);
            if (isNew) picture->second = groundOn(canvas.painting, layer);
            paint(*shape, picture->second);
        }
    LayerStack all = canvas.painting;  // which shares its tiles
    all.layers.clear();
    for (const PaintLayer& layer : canvas.painting.layers) {
        all.layers.push_back(layer);
        // Take image A and mask B with shapes on both, and a shape without a layer. The result is
        // A, a copy of A with its shapes as picture, B with its shapes painted in, and the loose
        // shape on top.
        const auto on = painted.find(layer.handle.item);
        if (on == painted.end()) continue;
        if (layer.mode == PaintMode::Image) all.layers.push_back(layer);  // what cuts it cuts its shapes
        PaintLayer& shapes = all.layers.back();
        shapes.picture = std::move(on->second);
        std::ranges::fill(shapes.offset, 0);
        // What remains afterwards belongs to no layer of the canvas, and goes above all of them.
        painted.erase(on);
    }
    for (auto& [layer, picture] : painted) PNT_add_layer(all, "", std::move(picture));
    return PNT_composite(all);
}
