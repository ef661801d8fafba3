// Scenes and single bodies as STL files: plain triangles, for printers and slicers.
#pragma once
#include <cstdio>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "base/linear/matrix.h"
#include "files/stl/records.h"
#include "meshes/compact_mesh.h"
#include "nurbs/fwd.h"
#include "tessellation/params.h"

class DagNodeInstance;
class SaveTempFile;

namespace qxDMA {

/// Writes one file: header, facets, footer. It appears, in place of the one before, when `close` finds everything written;
/// until then and after a failure the old file stays.
class StlWriter {
 public:
    explicit StlWriter(bool text);
    ~StlWriter();
    StlWriter(const StlWriter&) = delete;
    StlWriter& operator=(const StlWriter&) = delete;

    bool open(const std::string& path);
    bool writeHeader(uint32_t triangleCount, const float* colour = nullptr);
    /// One facet for each triangle, with every coordinate multiplied by the scale.
    bool writeFacets(const qxGeom::CompactMesh& mesh, double scale, const float* colour = nullptr,
                     STLrecord::ColorFormat format = STLrecord::ColorFormat::RedFirst);
    bool writeFooter();
    bool close();

 private:
    const bool m_isText;
    std::string m_name;
    std::unique_ptr<SaveTempFile> m_unfinished;
    std::FILE* m_file = nullptr;
    bool m_isGood = false;
};

/// Meshes in the world as one file.
bool writeStl(std::span<const qxGeom::CompactMesh> meshes, const std::string& path, double scale, bool text);
/// Those of the appearances of mesh nodes; others count for nothing.
bool writeStlInstances(std::span<const DagNodeInstance> instances, const std::string& path, double scale,
                       bool text);

/// One surface or shell where it appears in the world, on its way to a mesh. Making one reads the scene; `tessellate` only
/// reads the geometry, so that many can run at once.
struct StlBody {
    StlBody(const DagNodeInstance& instance, double worldTolerance);
    /// One in the world that no node has.
    StlBody(std::shared_ptr<const zq_shell> shell, double worldTolerance);
    /// False when a face fails or the triangles don't fit together.
    bool tessellate(qxGeom::CompactMesh& mesh) const;
    bool isSheet()
        const;  ///< made of faces that leave it open, each of which has corners of its own in the mesh

    const zq_ob* geometry;  ///< null for other nodes
    qxLinear::AffineMatrix toWorld;
    VODTessParams params;
    bool isTurned = false;  ///< its outer side is the surface's back
    std::shared_ptr<const zq_shell> own;
};

/// One body, ready to be written.
class StlShellExport {
 public:
    explicit StlShellExport(const DagNodeInstance& instance);
    ~StlShellExport();

    /// False, and no mesh, where StlBody fails. The tolerance is one in the world.
    bool prepare(double tolerance);
    const qxGeom::CompactMesh& mesh() const { return m_mesh; }
    /// A point in the world on each open edge, which is a ring: none when the body is closed.
    const std::vector<qxGeom::Float3>& boundaryPoints() const { return m_boundaryPoints; }

    bool write(const std::string& path, double scale, bool text) const;
    /// A mesh node called "stl" at the top level, to look at.
    void makePreviewNode() const;

 private:
    std::unique_ptr<DagNodeInstance> m_instance;
    qxGeom::CompactMesh m_mesh;
    std::vector<qxGeom::Float3> m_boundaryPoints;
};

}  // namespace qxDMA
