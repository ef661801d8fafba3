// Pictures, scans, polygons and messages of graph runners: whatever their bytes say, they are refused or read.
#include <filesystem>
#include <fstream>
#include <sstream>
#include <stdexcept>
#include <string_view>

#include "base/os/files.h"
#include "bodies/subdiv_files.h"
#include "bridge/wire.h"
#include "clouds/files/import.h"
#include "files/stl/reader.h"
#include "images/encode.h"
#include "images/files.h"
#include "images/sampled.h"
#include "scene/edits.h"
#include "seeds.h"
#include "universe/universe.h"

namespace {

// The bytes come from the same writer that readMessage uses, so this seed is a whole message: a
// list with one curve of two control points, four numbers each.
std::string message() {
    const auto curve = qxVantor::CurveContainer::create(1, 2, true);
    curve->setCVs({{0, 0, 0, 1}, {1, 0, 0, 1}});
    qxVantor::WriteSerializer writer;
    qxVantor::writeGeometryList(writer, {curve});
    return {writer.buffer().begin(), writer.buffer().end()};
}

void readPicture(const std::string& bytes) {
    constexpr int64_t kMostPixels = 1'000'000;  // larger ones only take longer
    std::optional<DecodedImage> image = decodeImageFile(bytes);
    // One side is widened before the product, since 50,000 by 50,000 is already more than 32 bits
    // with a sign can hold. A refused picture leaves the optional empty.
    if (image && int64_t{image->width} * image->height <= kMostPixels)
        SampledImage(std::move(*image)).at(0.3F, 0.99F, 0.1F, true, false);
}

void readMessage(const std::string& bytes) {
    // A runtime_error is how a message may be refused. Anything else that is thrown leaves this
    // function and ends the run. The list is read completely before the writer gets it.
    try {
        qxVantor::ReadSerializer reader({bytes.begin(), bytes.end()});
        qxVantor::WriteSerializer writer;
        qxVantor::writeGeometryList(writer, qxVantor::readGeometryList(reader));
    } catch (const std::runtime_error&) {
    }
}

// The importers get the same bytes one after the other, whether or not these are of their kind,
// and share one scene, so a later one meets what an earlier one left there.
void readIntoScene(const std::string& bytes) {
    static const std::string path = qxOS::CreateTemporaryFileName();
    std::ofstream(path, std::ios::binary) << bytes;
    VO_Universe* scene = VO_createUniverse_nostage();
    std::string problem;
    qxDMD::importObjAsSubdiv(path, 1, problem);
    qxDMD::importSubdivText(bytes);
    CD_import_cloud_file(path, 1);
    std::istringstream text(bytes);
    // Null means that the text was refused, and there is nothing to insert.
    if (Dag_node* mesh = stlReadAscii(text)) DAG_insert_beside(VO_getWorld(), mesh);
    VO_freeUniverse(&scene, false);
    std::filesystem::remove(path);
}

}  // namespace

/// One of each kind
void writeSeeds(const std::string& folder) {
    constexpr int kSide = 4;
    const std::vector<unsigned char> pixels(4 * kSide * kSide, 'x');
    const auto picture = [&](ImageFormat format) {
        return encodeImage(format, pixels.data(), kSide, kSide, 3);
    };
    // Faces in the OBJ text count their vertices from 1, those in the cage text from 0. The second
    // row of the point list has a comma inside its first field, while semicolons part the fields.
    const std::string seeds[] = {
        picture(ImageFormat::Png),
        picture(ImageFormat::Jpeg),
        picture(ImageFormat::Tiff),
        "x;y;z\n1;2;3\n4,5;6;7\n",
        "Cyberware Digitizer Data\nNLT=2\nNLG=1\nLGSHIFT=2\nLTINCR=9\nLGINCR=9\nRSHIFT=3\nDATA=\nabcd",
        "v 0 0 0\nv 1 0 0\nv 1 1 0\nv 0 1 0\nf 1 2 3 4\nf 2/1/1 1 3\n",
        "cage\nv 0 0 0\nv 1 0 0\nv 1 1 0\nf 0 1 2\ne 0 1 2\nbehavior-version 4.3.0\n",
        "solid a\nfacet normal 0 0 1\nouter loop\nvertex 0 0 0\nvertex 1 0 0\nvertex 0 1 "
        "0\nendloop\nendfacet\n"
        "endsolid a\n",
        message()};
    int number = 0;
    for (const std::string& seed : seeds)
        std::ofstream(folder + "/seed" + std::to_string(number++), std::ios::binary) << seed;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t size) {
    // Made with its size, the string keeps zero bytes. No byte of the input chooses a reader, so
    // seeds can be plain files of their format.
    const std::string text(reinterpret_cast<const char*>(bytes), size);
    readPicture(text);
    readMessage(text);
    readIntoScene(text);
    return 0;
}
