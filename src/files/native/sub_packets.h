// Small groups of values that packets of many kinds carry.
#pragma once
#include "files/native/interfaces.h"
#include "scene/records.h"

/// Matrices are 16 numbers as they lie in memory.
inline void writeMatrix(hpfWriteInterface& out, const double* matrix) {
    out.io.writeDoubleArray(matrix, 16);
}
inline void readMatrix(hpfReadInterface& read, double* matrix) {
    read.io.readDoubleArray(matrix, 16);
}
inline void writeFloatMatrix(hpfWriteInterface& out, const float* matrix) {
    out.io.writeFloatArray(matrix, 16);
}
inline void readFloatMatrix(hpfReadInterface& read, float* matrix) {
    read.io.readFloatArray(matrix, 16);
}

template <class Io>
void transformFields(Io& io, DagTransform& t) {
    io(t.translation, t.rotation, t.scale);
    io(t.negRotatePivot, t.rotatePivotPlusTranslation, t.negScalePivot, t.scalePivotPlusTranslation);
}

/// The same fields for both ways, in a sub-packet: `writeSubPacket(out, matrix)`, `readSubPacket(read, matrix)`, with
/// a `double[16]`, a colour's `uint8_t[4]`, a `float[4]` or whatever else belongs together.
template <class... Fields>
void writeSubPacket(hpfWriteInterface& out, const Fields&... fields) {
    out.io.startSubPacket();
    out.io(fields...);
    out.io.endSubPacket();
}
template <class... Fields>
void readSubPacket(hpfReadInterface& read, Fields&... fields) {
    read.io.startSubPacket();
    read.io(fields...);
    read.io.endSubPacket();
}
