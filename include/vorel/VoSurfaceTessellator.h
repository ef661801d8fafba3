// Surfaces and shells become triangles, many at once on all cores.
//
//     VoSurfaceTessellator tessellator;
//     tessellator.params().setTolerance(0.1);
//     tessellator.add(&surface);
//     tessellator.tessellate();
//     const VoTessellation* triangles = tessellator.getTessellation(&surface);
//
// Processes of their own can do it, too, where the program "qxtessd" lies in the folder "bin" beside that of the library. Then a
// shape that can't be divided, and would end the program, has no triangles.
//
// Surfaces must neither change nor be deleted between add and tessellate.
#pragma once
#include <memory>

#include "vorel/VoObject.h"
#include "vorel/VoTessParams.h"

class VoTessellation;

class VOREL_API VoSurfaceTessellator {
 public:
    VoSurfaceTessellator();
    explicit VoSurfaceTessellator(const VoTessParams& params);
    ~VoSurfaceTessellator();
    VoSurfaceTessellator(const VoSurfaceTessellator&) = delete;
    VoSurfaceTessellator& operator=(const VoSurfaceTessellator&) = delete;

    /// A surface, a shell, or a node of either. kInvalidWrapper for anything else, and for surfaces without a node.
    VoStatusCode add(const VoObject* object);
    /// Gives every object that was added new triangles.
    VoStatusCode tessellate();
    /// Of the object that was added with this wrapper. Null where there are none. It belongs to the tessellator and goes with
    /// the next tessellate() or reset().
    const VoTessellation* getTessellation(const VoObject* object) const;
    VoTessParams& params();
    VoStatusCode reset();

 private:
    struct Items;
    VoTessParams m_params;
    std::unique_ptr<Items> m_items;
};
