// Scenes that come out of files.
#pragma once
#include <filesystem>

#include "files/iges/reading/retrieve.h"
#include "fixture.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/surface_measure.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"

namespace iges_tests {

inline double areaOfScene() {
    double area = 0;
    DAG_for_each_behind(VO_getWorld(), [&](const Dag_node* node) {
        const zq_surface* const surface = DAG_get_zq_surface(node);
        const zq_face* const faces =
            surface ? DAG_get_first_trim_region(node) : DAG_get_shell_first_face(node);
        if (faces)
            zq_for_ring(faces, [&](const zq_face* face) { area += zq_mp_area_fac(face, 1e-9); });
        else if (surface)
            area += zq_area_srf(surface, 1e-9);
    });
    return area;
}

class RoundTripScene : public IgesScene {
 protected:
    void TearDown() override {
        std::filesystem::remove(path.substr(0, path.size() - 4) + ".iges2vorel");
        IgesScene::TearDown();
    }
    void readBack() {
        ASSERT_TRUE(igesExportMain(path, StoreScope::All));
        MO_delete_all();
        ASSERT_TRUE(igesImportMain(path, VO_getUniverse()));
    }
};

}  // namespace iges_tests
