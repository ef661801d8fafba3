// Hangers travel inside the packet of what they hang on. Those that only matter while a scene is in memory stay behind.
#pragma once
#include <cstdint>

class hpfReadInterface;
class hpfWriteInterface;
struct Hanger;

/// To be called at the same place of a packet's fields on both ways. What is read is the whole list.
void writeHangers(hpfWriteInterface& out, const Hanger* list);
void readHangers(hpfReadInterface& read, Hanger*& list);

/// One type of hanger: a static object of the room that knows its data. Hangers of types without one aren't written.
class hpfHangerKind {
 public:
    using Writer = void (*)(hpfWriteInterface& out, const void* data);
    /// Answers new data for a hanger, which owns it; null for none.
    using Reader = void* (*)(hpfReadInterface& read);

    hpfHangerKind(int32_t type, Writer writer, Reader reader);
};
