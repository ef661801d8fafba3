// IGES files: whatever their bytes say, they are refused or read, and what was read can be stored.
#include <filesystem>
#include <fstream>
#include <string_view>

#include "base/os/files.h"
#include "files/iges/reading/retrieve.h"
#include "files/native/packet_file.h"
#include "iges/hand_file.h"
#include "seeds.h"
#include "universe/universe.h"

using iges_tests::HandEntity;

/// Small files, each with entities that belong together: changes meet something more often than in a large one.
void writeSeeds(const std::string& folder) {
    const std::string part = "00010000", flat = "00010500", definition = "00000200",
                      line = "0.,0.,0.,1.,0.,0.";
    // A patch of degree one both ways with parameters from 0 to 1. Its corners are (0,0,0),
    // (4,0,0), (0,4,0) and (4,4,1), so it isn't flat.
    const std::string sheet =
        "1,1,1,1,0,0,1,0,0,0.,0.,1.,1.,0.,0.,1.,1.,1.,1.,1.,1.,0.,0.,0.,4.,0.,0.,0.,4.,0.,4.,4.,1.,"
        "0.,1.,0.,1.";
    // Start and end are the same place, which makes the arc a full circle. Its centre is (0.5,0.5)
    // and its radius 0.25, so it stays between 0.25 and 0.75, inside the parameters of the sheet.
    const std::string ring = "0.,0.5,0.5,0.75,0.5,0.75,0.5";
    // An entity takes two directory lines, so the nth of a list is referred to as 2n-1: in the
    // first trimmed sheet the 5 means the third entity, the 142. There it is the outer boundary;
    // in the next seed it is a hole. References have to be counted anew when entities are added or
    // moved. The level -3 in the last seed is such a reference too, negated: it means the 406 that
    // lists levels 3 and 4.
    const std::vector<HandEntity> seeds[] = {
        {{110, line}, {100, "0.,0.,0.,1.,0.,0.,1."}, {104, "1.,0.,1.,0.,0.,-4.,0.,2.,0.,2.,0.", 1}},
        {{106, "1,3,5.,0.,0.,3.,0.,3.,4.", 11},
         {112,
          "3,0,3,1,0.,1.,0.,1.,0.,0.,0.,1.,0.,0.,0.,0.,0.,1.,0.,0.,0.,0.,0.,0.,0.,0.,0.,0.,0.,0.,0.,0."}},
        {{128, sheet, 0, 0, 0, part},
         {100, ring, 0, 0, 0, flat},
         {142, "0,1,3,0,1", 0, 0, 0, part},
         {144, "1,1,0,5"}},
        {{128, sheet, 0, 0, 0, part},
         {100, ring, 0, 0, 0, flat},
         {142, "0,1,3,0,1", 0, 0, 0, part},
         {144, "1,0,1,0,5"}},
        {{110, "0.,0.,0.,0.,0.,1.", 0, 0, 0, part},
         {110, "1.,0.,0.,2.,0.,1.", 0, 0, 0, part},
         {120, "1,3,0.,3."}},
        {{110, line, 0, 0, 0, part},
         {100, "2.,0.,0.,1.,0.,-1.,0.", 0, 0, 0, part},
         {118, "1,3,0,0", 1},
         {122, "3,0.,0.,4."}},
        {{128, sheet, 0, 0, 0, part},
         {140, "0.,0.,1.,0.5,1"},
         {130, "7,1,0,0,0,0.5,0.,0.,0.,0.,0.,1.,0.,1."},
         {110, line}},
        {{110, line, 0, 0, 0, part},
         {308, "0,4Hbolt,1,1", 0, 0, 0, definition},
         {408, "3,1.,0.,0.,2."},
         {408, "3,5.,0.,0.,0."}},
        {{110, line, 0, 7},
         {116, "1.,2.,3.,0", 0, 7},
         {402, "2,1,3", 7},
         {124, "0.,-1.,0.,0.,1.,0.,0.,0.,0.,0.,1.,5."}},
        {{106, "1,4,0.,0.,0.,1.,0.,0.,1.,0.,0.", 63},
         {106, "1,4,0.,1.,0.,1.,1.,0.,1.,1.,0.", 63},
         {402, "2,1,3", 7}},
        {{108, "0.,0.,1.,2.,0,0.,0.,2.,5."},
         {406, "2,3,4", 1},
         {110, line, 0, 0, -3},
         {406, "3,5H12101,3,4Htext", 6100}},
    };
    int number = 0;
    for (const std::vector<HandEntity>& seed : seeds)
        iges_tests::writeByHand(folder + "/seed" + std::to_string(number++) + ".igs",
                                iges_tests::fileOf(seed));
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t size) {
    static const std::string path = qxOS::CreateTemporaryFileName() + ".igs";
    // The stream is a temporary that closes at the end of this statement, so all bytes are in the
    // file before the import opens it.
    std::ofstream(path, std::ios::binary) << std::string_view(reinterpret_cast<const char*>(bytes), size);
    VO_Universe* scene = VO_createUniverse_nostage();
    if (igesImportMain(path, scene, true)) {
        // Storing goes over the input file, which is fine once the import has returned. A refused
        // file skips this and counts as a normal end.
        hearthPacketFile stored;
        stored.storeAllModel(path, false);
    }
    VO_freeUniverse(&scene, false);
    std::filesystem::remove(path);
    return 0;
}
