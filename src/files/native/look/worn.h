// What an object wears, within the packet of whoever knows the object. All shaders and lights stand before it.
#pragma once

class hpfReadInterface;
class hpfWriteInterface;
struct AR_ObjectInfo;

void hpfWriteLook(hpfWriteInterface& out, const AR_ObjectInfo& object);
/// What the file lacks is left out. An object that would have nothing keeps the default shader.
void hpfReadLook(hpfReadInterface& read, AR_ObjectInfo& object);
