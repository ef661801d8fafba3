// What files have of a construction point. It is stored by the list of fields of whoever holds it: see construction/points/points.h.
#pragma once

class ioWriteContext;
namespace qxDMD {
class Point;
}

/// It will lie in the file on what it lies on here. True for a free one.
bool isGroundStored(const ioWriteContext& io, const qxDMD::Point& point);
