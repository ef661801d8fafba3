/*
 * Lists the different texture coordinates and normals of a polyset and gives each polygon corner
 * an index into both lists. All the work happens once, when Data is built: first the vertices are
 * indexed, then the corners, which take over the indices of their vertex unless they have values
 * of their own. The result is a snapshot, so later changes to the polyset do not show. The lookups
 * only read it, and answer -1 or false for a bad index or missing data.
 */
#include <algorithm>
#include <array>
#include <map>
#include <vector>

#include "api/core/guards.h"
#include "meshes/polyset.h"
#include "vorel/VoPolyset.h"
#include "vorel/VoVertexDataList.h"

namespace {

/// Different rows, each once, in the order in which they were met.
template <size_t N>
class Distinct {
 public:
    int indexOf(const float* numbers) {
        std::array<float, N> row;
        std::copy_n(numbers, N, row.begin());
        // The size before the push is the place that a new row will get, so map and rows agree: a,
        // b, a gives 0, 1, 0. Rows must be equal to be shared; nearly equal ones stay apart.
        const auto [found, isNew] = m_places.try_emplace(row, static_cast<int>(rows.size()));
        if (isNew) rows.push_back(row);
        return found->second;
    }
    const std::array<float, N>* find(int index) const {
        return index >= 0 && index < static_cast<int>(rows.size()) ? &rows[index] : nullptr;
    }
    std::vector<std::array<float, N>> rows;

 private:
    std::map<std::array<float, N>, int> m_places;
};

}  // namespace

struct VoVertexDataList::Data {
    explicit Data(const PS_Polyset& polyset) {
        for (int i = 0; i < polyset.numVertices(); ++i) {
            const PS_Polyset::Vertex& vertex = *polyset.getVertexPtr(i);
            // -1 marks a vertex without texture coordinates. Vertices that no polygon uses are
            // listed too.
            ofVertex.push_back({polyset.hasST ? sts.indexOf(vertex.st) : -1, normals.indexOf(vertex.normal)});
        }
        for (int i = 0; i < polyset.numPolygons(); ++i) {
            std::vector<Indices>& corners = polygons.emplace_back();
            for (const int32_t vertex : polyset.polygon(i)) {
                // The number of corners collected so far is the number of the current one, so this
                // must be read before the emplace_back() below.
                const PS_Corner& own = polyset.corner(i, static_cast<int>(corners.size()));
                // Starts from the vertex: if that has {2, 5} and the corner's own normal is row 7,
                // the corner ends up with {2, 7}.
                Indices& indices = corners.emplace_back(ofVertex[vertex]);
                if (own.st) indices.st = sts.indexOf(own.st->data());
                if (own.normal) indices.normal = normals.indexOf(own.normal->data());
            }
        }
    }

    struct Indices {
        int st, normal;
    };
    Indices at(int polygon, int corner) const {
        if (polygon < 0 || polygon >= static_cast<int>(polygons.size())) return {-1, -1};
        const std::vector<Indices>& corners = polygons[polygon];
        if (corner < 0 || corner >= static_cast<int>(corners.size())) return {-1, -1};
        return corners[corner];
    }

    Distinct<2> sts;
    Distinct<3> normals;
    std::vector<Indices> ofVertex;
    std::vector<std::vector<Indices>> polygons;
};

VoVertexDataList::VoVertexDataList(const VoPolyset* polyset) {
    // An invalid polyset leaves m_data null, and the list sizes are then -1 instead of 0.
    if (const auto* record = recordOf<PS_Polyset>(polyset)) m_data = std::make_unique<Data>(*record);
}
VoVertexDataList::~VoVertexDataList() = default;
VoVertexDataList::VoVertexDataList(VoVertexDataList&&) noexcept = default;
VoVertexDataList& VoVertexDataList::operator=(VoVertexDataList&&) noexcept = default;

int VoVertexDataList::STListSize() const {
    return m_data ? static_cast<int>(m_data->sts.rows.size()) : -1;
}
int VoVertexDataList::normalListSize() const {
    return m_data ? static_cast<int>(m_data->normals.rows.size()) : -1;
}
bool VoVertexDataList::STByIndex(int index, float& s, float& t) const {
    const auto* row = m_data ? m_data->sts.find(index) : nullptr;
    // The outputs keep their values when there is no such row.
    if (row) s = (*row)[0], t = (*row)[1];
    return row;
}
bool VoVertexDataList::normalByIndex(int index, float& x, float& y, float& z) const {
    const auto* row = m_data ? m_data->normals.find(index) : nullptr;
    if (row) x = (*row)[0], y = (*row)[1], z = (*row)[2];
    return row;
}
int VoVertexDataList::vertexSTIndex(int polygon, int corner) const {
    return m_data ? m_data->at(polygon, corner).st : -1;
}
int VoVertexDataList::vertexNormalIndex(int polygon, int corner) const {
    return m_data ? m_data->at(polygon, corner).normal : -1;
}
