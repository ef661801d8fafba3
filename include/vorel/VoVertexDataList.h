// The different normals and texture coordinates of a polyset, each once, and which of them each corner has. They are those
// that the polyset has when the list is made.
#pragma once
#include <memory>

#include "vorel/export.h"

class VoPolyset;

class VOREL_API VoVertexDataList {
 public:
    /// An invalid wrapper makes an empty list.
    explicit VoVertexDataList(const VoPolyset* polyset);
    ~VoVertexDataList();
    VoVertexDataList(VoVertexDataList&&) noexcept;
    VoVertexDataList& operator=(VoVertexDataList&&) noexcept;

    /// -1 for an empty list.
    int STListSize() const;
    int normalListSize() const;
    /// False, and nothing written, outside the list.
    bool STByIndex(int index, float& s, float& t) const;
    bool normalByIndex(int index, float& x, float& y, float& z) const;

    /// Of the vertex at a corner of a polygon. -1 where there is none.
    int vertexSTIndex(int polygon, int corner) const;
    int vertexNormalIndex(int polygon, int corner) const;

 private:
    struct Data;
    std::unique_ptr<Data> m_data;
};
