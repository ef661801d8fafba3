// Image planes, behind the cameras that they belong to.
#include "images/image_planes.h"

#include <algorithm>

#include "display/canvases/picture_files.h"
#include "files/native/embedded.h"
#include "files/native/order.h"
#include "files/native/registry.h"
#include "scene/viewing/cameras.h"
#include "universe/universe.h"

namespace {

void readPlane(hpfReadInterface& read) {
    auto* const camera = const_cast<AR_camera_info*>(read.io.lookAtReference<AR_camera_info>());
    auto plane = std::make_unique<VW_Image>();
    std::vector<unsigned char> painted;
    read.io(*plane, painted);
    plane->picture.file = readFileName(read);
    plane->mask.file = readFileName(read);
    // Everything is read before this test, in the order in which hpfStoreImagePlanes wrote it. A
    // camera without eye, view and up nodes counts as none, and its plane is freed on return.
    const bool hasCamera = camera && (camera->eyeNode || camera->viewNode || camera->upNode);
    if (!hasCamera || !read.options.windows) return;
    plane->camera = camera;
    // The bytes are a PNG picture, as the writer encodes it.
    if (!painted.empty()) IMG_paint(*plane, SID_decode_picture({painted.begin(), painted.end()}));
    // The universe gets its list with the first plane that is kept.
    auto& list = read.universe().imagePlanes;
    if (!list) list = std::make_shared<ImagePlaneList>();
    list->all.push_back(std::move(plane));
}
const hpfPacketKind planes("qx.ht.imagePlane", readPlane);

}  // namespace

void hpfStoreImagePlanes(hpfWriteInterface& out, VO_Universe& universe) {
    if (!universe.imagePlanes) return;
    for (const auto& plane : universe.imagePlanes->all) {
        // A plane is stored only if its camera already has a reference in the file, so the cameras
        // must be written before this runs.
        if (!out.io.isReferenceDefined(plane->camera)) continue;
        const std::string painted = SID_encode_picture(plane->painted, ImageFormat::Png);
        out.io.startPacket(planes.name, nullptr);
        out.io.writeReference(plane->camera);
        out.io(*plane, std::vector<unsigned char>(painted.begin(), painted.end()));
        writeFileName(out, plane->picture.file);
        writeFileName(out, plane->mask.file);
        out.io.endPacket();
    }
}
