// Packets: named records of typed values that refer to each other, in one stream. A record's fields are
// listed once, for reading and for writing. Most lists serve other things as well, and give each field a name and more
// (base/fields.h). What only files know may do without:
//
//     struct Wheel {
//         double radius = 0.3;
//         std::string name;
//         std::vector<qxLinear::Point> profile;
//         Wheel* next = nullptr;  // another packet's record: filled in when that one comes
//         int bolts = 5;
//     };
//
//     template <class Io>
//     void fields(Io& io, Wheel& wheel) {  // or a member, `template <class Io> void fields(Io& io)`
//         io(wheel.radius, wheel.name, wheel.profile, wheel.next);
//         io.chunk();  // added later: a field that a file doesn't have keeps the value it has
//         io(wheel.bolts);
//     }
//
//     out->writeRecord("car.wheel", wheel);
//
//     registry.add("car.wheel", [&](ioClientReadContext& client) {
//         wheels.push_back(client.io.readRecord<Wheel>());
//     });
//     in->readFile();
//     if (in->isGood()) in->keepUsedObjects();  // otherwise they go with the context
//
// What a field becomes follows from its type: numbers and enumerations a value; `std::string` and `char*`
// (tracked memory) a text; vectors, arrays and points one block of numbers; a pointer a reference; a
// `std::unique_ptr` or a record inside the record a sub-packet. `Io::isReading` tells the two ways apart.
//
// Fields are only ever added behind a new `io.chunk()`. Readers pass over chunks, items and packets that
// they don't know.
//
// Files can't be trusted. A count is read with `getCount`, which answers no more than the packet can hold; an
// object that its field's owner will delete is fetched with `takeReference`, which gives it to one owner only.
#pragma once
#include "packets/reading.h"
#include "packets/writing.h"
