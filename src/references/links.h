// Objects of other scenes, as whoever names them is stored: a file of this scene, and the object's place and name in it. The scene's own
// record of what it shows stands before them in the file.
#pragma once

class ioReadContext;
class ioWriteContext;

namespace qxDMD {

class RefObject;

void REF_write_link(ioWriteContext& io, const RefObject* object);
/// Null where the object isn't there any more, or its data aren't.
RefObject* REF_read_link(ioReadContext& io);
/// While a scene is read: the object's own one has changed since that was stored, and it may have another shape.
bool REF_is_renewed(const RefObject& object);

}  // namespace qxDMD
