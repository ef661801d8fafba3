#include "files/stl/reader.h"

#include <cstdio>
#include <istream>
#include <locale>
#include <string>

#include "base/report.h"
#include "geometry/meshes/meshes.h"
#include "scene/shapes/polysets.h"
#include "system/user_messages.h"

namespace {

constexpr float kMergeTolerance = 0.0001f;

float centimetresIn(StlUnits units) {
    switch (units) {
        case StlUnits::Mile:
            return 160934.4f;
        case StlUnits::Yard:
            return 91.44f;
        case StlUnits::Foot:
            return 30.48f;
        case StlUnits::Inch:
            return 2.54f;
        case StlUnits::Kilometre:
            return 100000;
        case StlUnits::Metre:
            return 100;
        case StlUnits::Millimetre:
            return 0.1f;
        case StlUnits::Centimetre:
            break;
    }
    return 1;
}

class Reader {
 public:
    Reader(std::istream& stream, float scale) : m_stream(stream), m_scale(scale) {
        m_stream.imbue(std::locale::classic());  // the program's may have commas in numbers
    }

    Dag_node* read() {
        if (!expect("solid", "solid...") || !readName() || !readFacets()) return nullptr;
        if (m_mesh.triangles.empty()) {
            constexpr char kEmpty[] = "The ASCII STL file is empty !\n";
            rptError("%s", kEmpty);
            api_prompt_printf("%s", kEmpty);
            return nullptr;
        }
        meshCompact(m_mesh, kMergeTolerance);
        meshRemoveDuplicateTris(m_mesh);
        MO_Mesh* mesh = MO_meshCreate(std::move(m_mesh));
        MO_meshEnsureNormals(mesh);
        return DAG_new_mesh(mesh, m_name.c_str());
    }

 private:
    bool readFacets() {
        std::string word;
        while (readWord(word) && word != "endsolid") {
            if (word != "facet") return fail("facet... or endsolid...");
            ++m_line;
            if (!readFacet()) return false;
        }
        return true;
    }

    bool readFacet() {
        float ignored[3];
        if (!expect("normal") || !readNumbers(ignored, "normal") || !expect("outer", "outer loop") ||
            !expect("loop", "outer loop"))
            return false;
        ++m_line;
        const auto first = static_cast<int32_t>(m_mesh.vertices.size());
        for (int i = 0; i < 3; ++i) {
            qxGeom::Float3 vertex;
            if (!expect("vertex") || !readNumbers(vertex.data(), "vertex")) return false;
            for (float& value : vertex) value *= m_scale;
            m_mesh.vertices.push_back(vertex);
            ++m_line;
        }
        m_mesh.triangles.push_back({first, first + 1, first + 2});
        if (!expect("endloop")) return false;
        ++m_line;
        if (!expect("endfacet")) return false;
        ++m_line;
        return true;
    }

    /// The rest of the line; of a path, what stands behind the last separator.
    bool readName() {
        if (!std::getline(m_stream, m_name) || m_stream.eof()) return fail("part name...");
        m_name.erase(0, std::min(m_name.find_first_not_of(" \t\r\v\f"), m_name.size()));
        m_name.erase(0, m_name.find_last_of("/\\") + 1);
        if (m_name.empty()) m_name = "STL";
        ++m_line;
        return true;
    }

    bool readWord(std::string& word) {
        constexpr int kLongest = 80;
        m_stream.width(kLongest);
        return static_cast<bool>(m_stream >> word);
    }
    bool readNumbers(float* numbers, const char* what) {
        return m_stream >> numbers[0] >> numbers[1] >> numbers[2] ? true : fail(what);
    }
    bool expect(const char* expected, const char* described = nullptr) {
        std::string word;
        return readWord(word) && word == expected ? true : fail(described ? described : expected);
    }

    bool fail(const char* expected) {
        constexpr char kStop[] = "Stop processing the STL file ...\n";
        rptError("Error occurred at line %d --> \"%s\" expected !\n", m_line, expected);
        char text[200];
        std::snprintf(text, sizeof text, "Error occurred at line %d : \"%s\" expected !\n", m_line, expected);
        api_message_puts(text);
        rptError("%s", kStop);
        api_prompt_printf("%s", kStop);
        return false;
    }

    std::istream& m_stream;
    const float m_scale;
    std::string m_name;
    qxGeom::CompactMesh m_mesh;
    int m_line = 1;
};

}  // namespace

Dag_node* stlReadAscii(std::istream& stream, StlUnits units) {
    return stream.good() ? Reader(stream, centimetresIn(units)).read() : nullptr;
}
