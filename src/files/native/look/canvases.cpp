// Canvases, behind the planes that they lie on: their layers and folders, then each part of the pictures that isn't plain.
#include "display/canvases/canvas.h"

#include <unordered_set>

#include "display/entities/planes.h"
#include "files/native/order.h"
#include "files/native/registry.h"
#include "universe/universe.h"

template <class Io>
static void fields(Io& io, PntHandle& handle) {
    // Copies, because the io works on plain numbers. Both ways run these lines: writing puts back
    // the values it took, reading puts in those of the file.
    std::array<uint32_t, 4> stack = handle.stack.get(), item = handle.item.get();
    io(stack, item);
    handle = {qxOS::Uuid(stack), qxOS::Uuid(item)};
}
template <class Io>
static void fields(Io& io, PaintFolder& folder) {
    io(folder.handle, folder.name, folder.isActive, folder.folder);
}

namespace {

using TilePixels = PaintPicture::TilePixels;
constexpr size_t kTileBytes = sizeof(TilePixels);

/// The same for both ways.
template <class Io>
void walk(Io& io, PaintLayer& layer, std::array<uint32_t, 4>& id) {
    io(id, layer.name, layer.mode, layer.opacity, layer.offset, layer.isVisible, layer.sourceFile);
}

// One number for each tile, including those that have pixels: readPicture compares the count with
// the size, and the pixels follow in packets of their own.
std::vector<uint32_t> plainOf(const PaintPicture& picture) {
    std::vector<uint32_t> plain;
    for (const PaintPicture::Tile& tile : picture.tiles())
        plain.push_back(std::bit_cast<uint32_t>(tile.plain));
    return plain;
}

/// Empty where the tiles don't fill the size.
PaintPicture readPicture(hpfReadInterface& read) {
    int32_t width = 0, height = 0;
    std::vector<uint32_t> plain;
    read.io(width, height, plain);
    const auto side = int64_t{PaintPicture::kTileSide};
    // Rounds up, so a started tile counts as a whole one: if the side were 64, 65 pixels would
    // need (65 + 63) / 64 = 2 tiles. In 64 bits neither the sum nor the product of two such counts
    // overflows.
    const auto tilesAlong = [=](int64_t pixels) { return (pixels + side - 1) / side; };
    if (!PaintPicture::isSize(width, height) || tilesAlong(width) * tilesAlong(height) != std::ssize(plain))
        return PaintPicture();
    PaintPicture picture(width, height);
    // Each tile begins plain, without pixels. The tile packets that follow the canvas replace
    // those that have some.
    for (size_t i = 0; i < plain.size(); ++i)
        picture.setTile(i, {std::bit_cast<PaintPixel>(plain[i]), nullptr});
    return picture;
}

/// How layers belong together.
template <class Io>
void walkOrder(Io& io, LayerStack& painting) {
    io(painting.background, painting.activeModes, painting.current, painting.selection, painting.folders,
       painting.groups);
    // The number of layers isn't stored here, so a reader must have made them all before this
    // call.
    for (PaintLayer& layer : painting.layers) io(layer.isActive, layer.folder, layer.owners);
}

/// Each can lie in one before it: so none lies in itself.
void untangle(std::vector<PaintFolder>& folders) {
    // With A, B in A, C in D, and D in that order, B keeps its folder and C loses it, since D
    // comes only later.
    std::unordered_set<qxOS::Uuid> before;
    for (PaintFolder& each : folders) {
        if (!before.contains(each.folder.item)) each.folder = {};
        // Behind the check, so that a folder naming itself isn't found either.
        before.insert(each.handle.item);
    }
}

void readCanvas(hpfReadInterface& read) {
    auto* const plane = read.io.lookAtReference<VO_Displayable>();
    int32_t width = 0, height = 0;
    std::array<uint32_t, 4> id{};
    read.io(width, height, id);
    // The size comes from the file, so it is checked before a stack of layers is made with it.
    if (!PaintPicture::isSize(width, height)) return read.io.rejectPacket();
    auto canvas = std::make_unique<SID_Canvas>(LayerStack(width, height));
    read.io(canvas->isOverlay, canvas->isPerspective, canvas->viewPoint, canvas->opacity);
    canvas->painting.id = qxOS::Uuid(id);
    canvas->painting.layers.resize(read.io.getCount());
    for (PaintLayer& layer : canvas->painting.layers) {
        walk(read.io, layer, id);
        // The file holds only the layer's own half of the handle; the other half is the id of this
        // canvas.
        layer.handle = {canvas->painting.id, qxOS::Uuid(id)};
        layer.picture = readPicture(read);
        // The mode is a bare number in the file and may lie outside the known ones. One layer with
        // such a mode, or with an empty picture, rejects the whole canvas, which the unique_ptr
        // then frees.
        const bool isMode = layer.mode >= PaintMode::Image && layer.mode <= PaintMode::Stencil;
        if (layer.picture.isEmpty() || !isMode) return read.io.rejectPacket();
    }
    // The chunks have to begin where `write` begins them: texts in one, the order of the layers in
    // the next.
    read.io.chunk();
    read.io(canvas->texts);
    read.io.chunk();
    walkOrder(read.io, canvas->painting);
    untangle(canvas->painting.folders);
    const PaintLayer* const current = PNT_find_layer(canvas->painting, canvas->painting.current);
    if (current && current->mode != PaintMode::Image)
        canvas->painting.current = {};  // users begin with pictures
    // The packet's number gets its meaning only once the canvas lies on its plane. Otherwise the
    // tile packets find nothing under it and leave.
    if (SID_Canvas* put = SID_put_on_plane(std::move(canvas), plane))
        read.io.definePartReferenceId(read.io.getPacketReference(), put);
}
const hpfPacketKind canvases("qx.paint.planeCanvas", readCanvas);

/// Nothing for a canvas that didn't come along.
const hpfPacketKind tiles("qx.paint.canvasTile", [](hpfReadInterface& read) {
    auto* const canvas = read.io.lookAtReference<SID_Canvas>();
    uint32_t layer = 0, tile = 0;
    read.io(layer, tile);
    if (!canvas) return;
    std::vector<PaintLayer>& layers = canvas->painting.layers;
    // Left unfilled, because the read below overwrites all of its bytes or the packet is rejected
    // and the buffer goes.
    auto pixels = std::make_shared_for_overwrite<TilePixels>();
    // The order matters: the layer is checked before its tiles are looked at, and both before
    // pixels are read.
    if (layer >= layers.size() || tile >= layers[layer].picture.tiles().size() ||
        !read.io.readUCharArray(pixels->front().data(), kTileBytes))
        return read.io.rejectPacket();
    layers[layer].picture.setTile(tile, {{}, std::move(pixels)});
});

void write(hpfWriteInterface& out, const SID_Canvas& canvas) {
    const LayerStack& painting = canvas.painting;
    out.io.startPacket(canvases.name, &canvas);
    // The cast matches the type under which readCanvas looks the plane up.
    out.io.writeReference(static_cast<const VO_Displayable*>(canvas.plane));
    out.io(painting.width, painting.height, painting.id.get());
    out.io(canvas.isOverlay, canvas.isPerspective, canvas.viewPoint, canvas.opacity);
    out.io(static_cast<int32_t>(painting.layers.size()));
    for (const PaintLayer& layer : painting.layers) {
        std::array<uint32_t, 4> id = layer.handle.item.get();
        walk(out.io, const_cast<PaintLayer&>(layer), id);  // it only looks
        out.io(layer.picture.width(), layer.picture.height(), plainOf(layer.picture));
    }
    out.io.chunk();
    out.io(canvas.texts);
    out.io.chunk();
    walkOrder(out.io, const_cast<LayerStack&>(painting));
    out.io.endPacket();

    // Behind the canvas packet, since each tile refers to it. Layer and tile are told by their
    // positions, which are the same in the canvas that was read.
    for (uint32_t i = 0; i < painting.layers.size(); ++i) {
        const std::vector<PaintPicture::Tile>& all = painting.layers[i].picture.tiles();
        for (uint32_t k = 0; k < all.size(); ++k) {
            // A plain tile is in the canvas packet already.
            if (!all[k].pixels) continue;
            out.io.startPacket(tiles.name, nullptr);
            out.io.writeReference(&canvas);
            out.io(i, k);
            out.io.writeUCharArray(all[k].pixels->front().data(), kTileBytes);
            out.io.endPacket();
        }
    }
}

}  // namespace

// Planes have to be stored before this: a canvas whose plane isn't in the file is left out, as a
// reader would have nothing to put it on.
void hpfStoreCanvases(hpfWriteInterface& out, VO_Universe& universe) {
    if (!universe.displayables) return;
    for (const auto& each : universe.displayables->all)
        if (const SID_Canvas* canvas = SID_canvas_of(each.get());
            canvas && out.io.isReferenceDefined(each.get()))
            write(out, *canvas);
}
