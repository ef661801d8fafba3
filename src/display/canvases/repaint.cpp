/*
 * Exchanges the whole painting of a canvas through a command that undo can turn back. SID_repaint
 * checks the canvas and the size, then hands the new painting to the command, which swaps it with
 * the one on the canvas.
 */
#include "display/canvases/repaint.h"

#include "application/undo.h"
#include "display/entities/planes.h"
#include "events/events.h"

namespace {

/// What no other picture shares.
size_t bytesOf(const LayerStack& painting) {
    // A tile with a second owner would stay in memory without this command, so it isn't charged to
    // it.
    size_t bytes = 0;
    for (const PaintLayer& layer : painting.layers)
        for (const PaintPicture::Tile& tile : layer.picture.tiles())
            if (tile.pixels.use_count() == 1) bytes += sizeof *tile.pixels;
    return bytes;
}

class PaintCommand final : public qxHearthBase::ModelCommand<PaintCommand> {
 public:
    PaintCommand(qxUndo::Group* group, VO_Displayable* plane, LayerStack painting)
        : ModelCommand(group), m_plane(this, plane), m_other(std::move(painting)) {}
    bool apply() override {
        std::swap(SID_canvas_of(m_plane)->painting, m_other);
        MSG_send_canvas_modified(reinterpret_cast<uintptr_t>(static_cast<VO_Displayable*>(m_plane)));
        return true;
    }
    // Swapping twice restores the start, so undo is the same step, and redo can be too.
    bool undo() override { return apply(); }
    size_t getNumBytesUsed() const override { return sizeof(*this) + bytesOf(m_other); }

 private:
    qxHearthBase::Touched<VO_Displayable> m_plane;
    LayerStack m_other;  ///< the new one before the change, the old one after it
};

}  // namespace

bool SID_repaint(SID_Canvas* canvas, LayerStack painting) {
    if (!canvas || !canvas->plane || !PaintPicture::isSize(painting.width, painting.height)) return false;
    return qxHearthBase::runCommand<PaintCommand>(canvas->plane, std::move(painting));
}
