// Picks by shapes in the world. The searches are those of platform/modelling.
#include <algorithm>
#include <cmath>
#include <utility>

#include "api/core/guards.h"
#include "geometry/meshes/meshes.h"
#include "meshes/mesh_cache.h"
#include "modelling/picks.h"
#include "scene/node.h"
#include "scene/places/world_matrices.h"
#include "vorel/VoBoxPick.h"
#include "vorel/VoRayPick.h"
#include "vorel/VoSpherePick.h"

// ---- What was found

struct VoPickBase::HitIterator::Place {
    // The common face of the cursors over the three kinds of hits. HitIterator steps through it
    // without knowing the hit type; the getHit methods get the type back through hitAt.
    virtual ~Place() = default;
    virtual void first() = 0;
    virtual void next() = 0;
    virtual bool isValid() const = 0;
};

namespace {

/// The search lives as long as somebody looks at its hits.
template <class Search>
struct PlaceIn final : VoPickBase::HitIterator::Place {
    // The cast isn't checked, so Search must be the type the pick was built with. Each iterator()
    // below names the same type as the constructor of its class.
    explicit PlaceIn(const std::shared_ptr<qxDGA::PickBase>& pick)
        : search(std::static_pointer_cast<const Search>(pick)) {}

    // Takes a fresh begin, so a walk can be started again after add has brought more hits.
    void first() override { at = search->getHits().begin(); }
    void next() override {
        // Stepping beyond the end is undefined, so further calls at the end do nothing.
        if (isValid()) ++at;
    }
    bool isValid() const override { return at != search->getHits().end(); }

    // Has to be declared before the position, whose initializer already reads the hits through it.
    std::shared_ptr<const Search> search;
    decltype(search->getHits().begin()) at = search->getHits().begin();
};

/// Null behind the last one.
template <class Search>
auto hitAt(const VoPickBase::HitIterator::Place& place) {
    // Also an unchecked cast: the place must have been made as PlaceIn of this same Search.
    const auto& in = static_cast<const PlaceIn<Search>&>(place);
    return in.isValid() ? &*in.at : nullptr;
}

}  // namespace

// The place is used without a test for null by first, next and valid, so one must be given.
VoPickBase::HitIterator::HitIterator(std::shared_ptr<Place> place) : m_place(std::move(place)) {}
void VoPickBase::HitIterator::first() {
    m_place->first();
}
void VoPickBase::HitIterator::next() {
    m_place->next();
}
bool VoPickBase::HitIterator::valid() const {
    return m_place->isValid();
}

// Every call makes a new place at the first hit, so two iterators obtained this way move
// independently.
VoBoxPick::HitIterator VoBoxPick::iterator() const {
    return HitIterator(std::make_shared<PlaceIn<qxDGA::BoxPick>>(search()));
}
VoRayPick::HitIterator VoRayPick::iterator() const {
    return HitIterator(std::make_shared<PlaceIn<qxDGA::RayPick>>(search()));
}
VoSpherePick::HitIterator VoSpherePick::iterator() const {
    return HitIterator(std::make_shared<PlaceIn<qxDGA::SpherePick>>(search()));
}

VoObject* VoBoxPick::HitIterator::getHit() const {
    // For boxes a hit is just the item pointer, so hitAt yields a pointer to that pointer. The
    // cast back is right because add handed in a VoObject pointer.
    void* const* hit = hitAt<qxDGA::BoxPick>(place());
    return hit ? static_cast<VoObject*>(*hit) : nullptr;
}
VoRayPick::Hit VoRayPick::HitIterator::getHit() const {
    Hit result;
    // Behind the last hit the result is returned just as Hit constructs it.
    if (const auto* hit = hitAt<qxDGA::RayPick>(place())) {
        result.object = static_cast<VoObject*>(hit->item);
        std::ranges::copy(hit->point, result.point);
    }
    return result;
}
VoSpherePick::Hit VoSpherePick::HitIterator::getHit() const {
    Hit result;
    if (const auto* hit = hitAt<qxDGA::SpherePick>(place())) {
        result.object = static_cast<VoObject*>(hit->item);
        std::ranges::copy(hit->point, result.point);
        // Only the sphere pick reports a distance besides the point.
        result.distance = hit->distance;
    }
    return result;
}

// ---- What is tested

VoPickBase::VoPickBase(std::shared_ptr<qxDGA::PickBase> search) : m_search(std::move(search)) {}
VoPickBase::~VoPickBase() = default;

namespace {

/// Nothing is met there.
constexpr double kNowhere[] = {NAN, NAN, NAN};
// Lets the constructors below accept null without reading through it. Ordered comparisons with NaN
// are false, so such a shape matches nothing.
const double* placeAt(const double* place) {
    return place ? place : kNowhere;
}

}  // namespace

VoBoxPick::VoBoxPick(const double corner[3], const double opposite[3])
    : VoPickBase(std::make_shared<qxDGA::BoxPick>(placeAt(corner), placeAt(opposite))) {}
VoRayPick::VoRayPick(const double origin[3], const double direction[3])
    : VoPickBase(std::make_shared<qxDGA::RayPick>(placeAt(origin), placeAt(direction))) {}
VoSpherePick::VoSpherePick(const double centre[3], double radius)
    : VoPickBase(std::make_shared<qxDGA::SpherePick>(placeAt(centre), radius)) {}

namespace {

/// What an object shows, and the node that puts it where it is. Wrappers of either lead to both.
struct Shown {
    // Supplies the world transform. At most one of the other two is set when the object is a
    // geometry or a mesh itself.
    const Dag_node* node = nullptr;
    const Spline_surface* geometry = nullptr;
    const MO_Mesh* mesh = nullptr;
};

// Starting from geometry the node is looked up, starting from a node its contents are. An object
// of another kind, or null, gives an empty Shown, for which add returns false.
Shown shownBy(VoObject* object) {
    if (!object) return {};
    if (object->asSurfacePtr() || object->asCurvePtr()) {
        const auto* geometry = recordOf<Spline_surface>(object);
        return {DAG_ss_get_dag_node(geometry), geometry};
    }
    // The node is asked of the wrapper, not of the mesh record.
    if (const VoMesh* mesh = object->asMeshPtr())
        return {VoFriend::parentOf(mesh), nullptr, recordOf<MO_Mesh>(object)};
    if (object->asSurfaceNodePtr() || object->asCurveNodePtr() || object->asMeshNodePtr()) {
        const auto* node = recordOf<Dag_node>(object);
        return {node, DAG_get_spline_surface(node), DAG_get_mesh(node)};
    }
    return {};
}

}  // namespace

bool VoPickBase::add(const VoObject* object) {
    // The hits hand this very pointer back as a non-const VoObject, so the wrapper has to outlive
    // their use.
    auto* const item = const_cast<VoObject*>(object);
    const Shown shown = shownBy(item);
    // Item and transform are set before the evaluation, because the hits it finds carry the item
    // and are sought in world space.
    m_search->setItem(item);
    m_search->setTransform(MO_global_affine(shown.node, true));
    // A mesh goes first, and its octree comes from the shared cache. Only an object without a mesh
    // gets to the surface and curve tests.
    if (shown.mesh)
        return m_search->evalMesh(shown.mesh->mesh,
                                  *qxGeom::MeshCache::instance().getOctree(shown.mesh->mesh));
    const zq_ob* geometry = shown.geometry ? DAG_ss_get_geometry_raw(shown.geometry) : nullptr;
    // Surfaces are tested together with their trim regions, starting from the first.
    if (geometry && geometry->kind == ZqKind::Surface)
        return m_search->evalSurface(DAG_ss_get_zq_surface(shown.geometry),
                                     DAG_ss_get_first_trim_region(shown.geometry));
    // False also covers an object with no geometry, or with one that is neither surface nor
    // spline.
    return geometry && geometry->kind == ZqKind::Spline &&
           m_search->evalCurve(DAG_ss_get_zq_spline(shown.geometry));
}
