#include "bodies/subdiv_files.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <optional>
#include <set>
#include <sstream>

#include "base/os/files.h"
#include "base/text.h"
#include "bodies/subdiv_edits.h"
#include "modelling/cage_files.h"
#include "modelling/cage_shapes.h"
#include "options/global.h"
#include "scene/edits.h"
#include "scene/places/world_matrices.h"
#include "universe/universe.h"

namespace qxDMD {

namespace {

constexpr const char kBehaviour[] = "4.3.0";

std::optional<std::string> readText(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    if (!file) return {};
    std::ostringstream text;
    text << file.rdbuf();
    if (!file.good() && !file.eof()) return {};
    return std::move(text).str();
}

/// Some of a cage's faces.
Subdiv::Cage partOf(const Subdiv::Cage& cage, const std::vector<int32_t>& faces) {
    Subdiv::Cage part;
    std::vector<int32_t> numbers(cage.vertexEnd(), qxGeom::kNone);
    for (const int32_t face : faces) {
        std::vector<int32_t> corners = cage.corners(face);
        for (int32_t& corner : corners) {
            int32_t& number = numbers[corner];
            if (number == qxGeom::kNone) number = part.addVertex(cage.vertex(corner));
            corner = number;
        }
        part.addFace(corners);
    }
    return part;
}

/// Its faces touch in a vertex, and over no edge there.
bool hasLooseCorner(const Subdiv::Cage& cage) {
    bool isLoose = false;
    cage.eachVertex([&](int32_t v) { isLoose = isLoose || cage.fans(v).size() > 1; });
    return isLoose;
}

bool showBody(Subdiv::Cage cage) {
    tidyCage(cage);
    Subdiv* body = createSubdiv(cage);
    if (body) DAG_insert_beside(VO_getWorld(), body->dagNode());
    return body;
}

}  // namespace

bool importObjAsSubdiv(const std::string& path, double scale, std::string& message) {
    if (path.empty()) return false;
    const std::optional<std::string> text = readText(path);
    if (!text) return message = "File can't be opened", false;
    const qxDGD::ObjRead read = qxDGD::readObj(*text, scale);
    if (read.cage.faceCount() == 0) return message = "File failed to load: mesh is empty", false;
    if (read.isRepaired)
        message = "File contained non-manifold geometry, some geometry has been modified to repair issues";
    if (read.hadDoubles) message = "Some invalid geometry was detected and removed (Lamina faces)";
    constexpr int kMany = 1000;
    if (read.cage.faceCount() > kMany && double(read.cage.vertexCount()) / read.cage.faceCount() >= 3)
        return message = "File failed to load: mesh is unwelded", false;
    const std::vector<std::vector<int32_t>> parts = read.cage.parts();
    if (parts.size() > kMany) return message = "File failed to load: too many components", false;
    size_t failed = 0;
    for (const std::vector<int32_t>& faces : parts) {
        Subdiv::Cage part = partOf(read.cage, faces);
        if (hasLooseCorner(part)) {
            ++failed;
            continue;
        }
        if (!showBody(std::move(part))) ++failed;
    }
    if (failed == parts.size()) return message = "File failed to load due to non-manifold geometry", false;
    if (failed > 0) message = "Parts of the file failed to load due to non-manifold geometry";
    return true;
}

bool importSubdivText(std::string_view text) {
    std::vector<Subdiv::Cage> cages;
    if (!qxDGD::readCages(text, cages)) return false;
    size_t shown = 0;
    for (Subdiv::Cage& cage : cages) shown += showBody(std::move(cage));
    return shown > 0;
}

bool exportSubdivs(const std::string& path, std::span<Dag_node* const> nodes) {
    std::vector<Subdiv::Cage> cages;
    std::set<const Subdiv*> known;
    for (const Dag_node* node : nodes) {
        const Subdiv* body = Subdiv::get(node);
        if (!body || !known.insert(body).second) continue;
        qxDGD::placeCage(cages.emplace_back(body->getControlCage()), MO_global_affine(node, true));
    }
    // Until all of it is written, the file that was there stays.
    const std::string unfinished = path + ".part";
    std::ofstream file(unfinished, std::ios::binary | std::ios::trunc);
    file << qxDGD::writeCages(cages, kBehaviour);
    file.close();
    std::error_code error;
    if (!file.fail()) std::filesystem::rename(unfinished, path, error);
    if (!file.fail() && !error) return true;
    std::filesystem::remove(unfinished, error);
    return false;
}

bool importSubdivFile(const std::string& path, std::string& message) {
    const std::string kind = qxString::CString(qxOS::Filename(path).baseSuffix()).toLowerCase();
    if (kind == "obj") {
        constexpr double kCentimetres[] = {0.1, 1, 100, 100'000, 2.54, 30.48};
        const int unit = tuiIntegerOption("mo_importsubdiv_source_obj_unit");
        return importObjAsSubdiv(path, kCentimetres[unit >= 0 && unit < 6 ? unit : 1], message);
    }
    if (kind != "kpn" && kind != "kpp" && kind != "zuz")
        return message = "File is of no kind with subdivision bodies", false;
    const std::optional<std::string> text = readText(path);
    if (!text) return message = "File can't be opened", false;
    if (!importSubdivText(*text)) return message = "File holds no subdivision bodies", false;
    return true;
}

}  // namespace qxDMD
