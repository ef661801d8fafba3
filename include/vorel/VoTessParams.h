// How finely surfaces become triangles. Lengths are those of the world. Every value is stored as it is given.
#pragma once
#include <memory>

#include "vorel/export.h"

struct VODTessParams;

class VOREL_API VoTessParams {
 public:
    /// All of them give the same triangles: there is one tessellator.
    enum TessType : int { kKernelTessellation = 1, kAccurateTessellation = 3, kFastTessellation = 4 };

    VoTessParams();
    VoTessParams(const VoTessParams& other);
    VoTessParams& operator=(const VoTessParams& other);
    ~VoTessParams();

    TessType getType() const;
    void setType(TessType type);
    /// How far a triangle may lie from the surface.
    double getTolerance() const;
    void setTolerance(double tolerance);
    /// 0: any.
    double getMaxEdgeLength() const;
    void setMaxEdgeLength(double length);
    bool getTessellateShells() const;
    void setTessellateShells(bool on);

    VODTessParams& params() const;

 private:
    std::unique_ptr<VODTessParams> m_params;
};
