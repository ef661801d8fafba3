// The shapes of referenced objects, in the space of their file's scene, and their colours in diagnostic shading. They are read when
// somebody asks for the first of them. kFailure without an object.
#pragma once
#include "vorel/VoStatusCode.h"
#include "vorel/export.h"

class VoReferenceObject;
class VoTessellation;

class VOREL_API VoReferenceObjectExt {
 public:
    static VoStatusCode getDiagColor(const VoReferenceObject* object, float& red, float& green, float& blue,
                                     float& alpha);
    static VoStatusCode getDiagTransparency(const VoReferenceObject* object, float& transparency);
    static VoStatusCode getDiagSpecular(const VoReferenceObject* object, float& specularity);

    /// For the caller to delete. Null for curves and groups, and where the file can't be read any more.
    static VoTessellation* getTessellation(const VoReferenceObject* object);

    /// The lines of a curve, surface or shell: three numbers for each point; for each line how many points it has, and which is its
    /// first. They live as long as the file. Whatever isn't wanted can be null.
    static VoStatusCode getWireframeTesselation(const VoReferenceObject* object, int& pointCount,
                                                int& lineCount, const float** points, const int** lengths,
                                                const int** starts);
};
