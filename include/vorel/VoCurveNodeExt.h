// Scan data: polylines measured on a model, which the scene keeps as curves.
#pragma once
#include "vorel/VoStatusCode.h"
#include "vorel/export.h"

class VoCurveNode;

class VOREL_API VoCurveNodeExt {
 public:
    VoCurveNodeExt() = delete;

    /// Turns a polyline into scan data. kInvalidWrapper for a curve of a higher degree too.
    static VoStatusCode convertToScanData(VoCurveNode* node);
    /// 1 for scan data, 0 for other curves, 9 when the node is gone.
    static int scanData(const VoCurveNode* node);
    /// Always 0 while the node is there, else 9. Setting it has no effect.
    static int scanDataNoisy(const VoCurveNode* node);
    static VoStatusCode setScanDataNoisy(VoCurveNode* node, int noisy);
};
