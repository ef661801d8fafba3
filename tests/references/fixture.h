// A scene with one of each shape, under groups that move, turn, stretch and mirror it, and what is compared of it.
#pragma once
#include <gmock/gmock.h>

#include <cmath>
#include <functional>
#include <vector>

#include "../native/fixture.h"
#include "../native/full_scene.h"
#include "geometry/meshes/tessellation.h"
#include "packets/streams.h"
#include "references/data.h"
#include "references/edits.h"
#include "references/making.h"
#include "scene/places/instance.h"
#include "scene/walks/walkers.h"
#include "tessellation/tessellation.h"

/// Half the sum of the triangles' cross products: tells how large a mesh is, how it lies, and which side is the outer one.
inline qxLinear::Vector areaVector(const qxGeom::CompactMesh& mesh) {
    double sum[3] = {0, 0, 0};
    for (const auto& [a, b, c] : mesh.triangles) {
        double u[3], v[3];
        for (int k = 0; k < 3; ++k) {
            u[k] = mesh.vertices[b][k] - mesh.vertices[a][k];
            v[k] = mesh.vertices[c][k] - mesh.vertices[a][k];
        }
        for (int k = 0; k < 3; ++k)
            sum[k] += (u[(k + 1) % 3] * v[(k + 2) % 3] - u[(k + 2) % 3] * v[(k + 1) % 3]) / 2;
    }
    return {sum[0], sum[1], sum[2]};
}

inline void expectSame(const qxLinear::Vector& a, const qxLinear::Vector& b, double tolerance = 1e-3) {
    EXPECT_LT((a - b).length(), tolerance)
        << a[0] << ' ' << a[1] << ' ' << a[2] << " and " << b[0] << ' ' << b[1] << ' ' << b[2];
}

/// How the scene itself shows the node there.
inline qxGeom::CompactMesh shownMesh(const DagNodeInstance& object) {
    Dag_node* const node = object.node();
    qxGeom::CompactMesh mesh;
    if (object.hasMesh() && DAG_get_surface_orientation(node))
        meshReverse(mesh = DAG_get_mesh(node)->mesh);
    else if (object.hasMesh())
        mesh = DAG_get_mesh(node)->mesh;
    else if (auto made = std::move(MO_tessellate_nodes({&node, 1}, {}).front()))
        mesh = std::move(*made);
    meshTransform(mesh, object.worldMatrixFlt());
    return mesh;
}

class References : public SceneFiles {
 protected:
    static Dag_node* put(Dag_node* group, Dag_node* node) {
        DAG_insert_below(group, node);
        return node;
    }
    /// A plate, another one turned round, a trimmed one, a shell, a mesh that is turned round, and a line.
    static void fill(Dag_node* group) {
        zq_surface* bent = newPlate();
        bent->cvs[2] = 1;
        put(group, DAG_new_surface_node(bent, "plate"));
        Dag_node* turned = put(group, DAG_new_surface_node(newPlate(), "turned"));
        DAG_set_surface_orientation(turned, true);
        Dag_node* trimmed = put(group, DAG_new_surface_node(newPlate(), "trimmed"));
        zq_curve* loops[] = {zq_crv_bs(newOutline(0, 0.8)), zq_crv_bs(newOutline(0.5, 0.7))};
        DAG_add_zq_face(trimmed, zq_face_crv_uv_arr_t(DAG_get_zq_surface(trimmed), 2, loops, 1e-6, nullptr));
        zq_surface* side = newPlate();
        put(group, DAG_new_shell_node(zq_sh_srf(side), "shell"));
        zq_db_srf(&side);
        const float corners[] = {0, 0, 0, 1, 0, 0, 0, 1, 0.1F};
        const int32_t triangle[] = {0, 1, 2};
        Dag_node* mesh = put(group, DAG_new_mesh(MO_meshCreateFromArrays(3, corners, 1, triangle), "mesh"));
        DAG_set_surface_orientation(mesh, true);
        put(group, DAG_new_spline_node(newOutline(1, 2), "line"));
    }
    /// Two groups with the same contents, one of them in a mirrored group, and an instance of the other.
    static void showShapes() {
        Dag_node* moved = show(DAG_new_node("moved"));
        fill(moved);
        DAG_transform_set(moved, {.translation = {5, 1, 2}, .rotation = {10, 20, 30}, .scale = {1, 2, 0.5}});
        Dag_node* mirrored = show(DAG_new_node("mirrored"));
        Dag_node* inner = put(mirrored, DAG_new_node("inner"));
        fill(inner);
        DAG_transform_set(mirrored, {.translation = {-3, 0, 0}, .scale = {-1, 1, 1}});
        DAG_transform_set(inner, {.rotation = {0, 90, 0}});
        Dag_node* again = DAG_new_node("again");
        DAG_insert_instance(moved, again);
        DAG_transform_set(again, {.translation = {0, 0, -7}});
    }

    std::shared_ptr<qxDMD::RefData> storeAndOpen() const {
        hearthPacketFile out;
        EXPECT_TRUE(out.storeAllModel(path, true)) << out.getStatus();
        EXPECT_EQ(qxDMD::makeDataFile(path, dataPath), hpfGood);
        int32_t status = -1;
        auto data = qxDMD::RefData::open(dataPath, &status);
        EXPECT_TRUE(data) << status;
        return data;
    }

    /// The scene itself goes: what is shown of it stays.
    qxDMD::RefFile* showAlone() {
        hearthPacketFile out;
        EXPECT_TRUE(out.storeAllModel(path, true));
        VO_Universe* other = VO_createUniverse_nostage();
        VO_freeUniverse(&scene, false);
        VO_setUniverse(scene = other);
        return qxDMD::REF_import(path);
    }

    const std::string dataPath = folder + "/scene.wref";
};

/// Small data files that show each other, made without scenes.
class DataFiles : public References {
 protected:
    /// A data file that shows others, with one triangle of its own.
    std::string makeData(const char* name, const std::vector<qxDMD::RefNested>& shown,
                         std::array<uint32_t, 4>* uuid = nullptr,
                         const std::function<void(qxDMD::RefContents&)>& edit = {}) const {
        const std::string file = folder + "/" + name;
        ioBufferedStreamOutput stream;
        EXPECT_TRUE(stream.openFile(file));
        qxDMD::RefContents contents;
        qxDMD::RefDataWriter out(stream, contents);
        contents.source = folder + "/" + name + ".wire";
        contents.layers.resize(2);
        contents.layers[1].name = "both";
        contents.layers[1].number = 3;
        contents.layers[1].symmetry = qxDMD::RefSymmetry::Both;
        contents.kinds = {3};
        contents.layerOf = {1};
        contents.groupOf = contents.lookOf = {-1};
        contents.boxes = {{0, 0, 0, 1, 1, 0}};
        contents.nameEnds = {1};
        contents.names = {0};
        contents.nested = shown;
        if (uuid) *uuid = contents.uuid;
        if (edit) edit(contents);
        qxDMD::RefPicture triangle;
        triangle.mesh.vertices = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}};
        triangle.mesh.triangles = {{0, 1, 2}};
        const size_t count = contents.numObjects();
        out.writePart(std::vector(count, triangle), std::vector<qxDMD::RefShape>(count));
        out.finish();
        stream.close();
        return file;
    }
};

inline qxDMD::RefNested nested(const std::string& name, std::array<uint32_t, 4> uuid, int32_t parent = -1) {
    qxDMD::RefNested file;
    file.dataPath = name + ".wref";
    file.uuid = uuid;
    file.parent = parent;
    return file;
}
