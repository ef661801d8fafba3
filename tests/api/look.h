// Shaders for tests, as programs make them.
#pragma once
#include <memory>
#include <string>
#include <vector>

#include "../scene/shapes.h"
#include "nodes.h"
#include "vorel/VoList.h"
#include "vorel/VoMappedFieldItem.h"
#include "vorel/VoShader.h"
#include "vorel/VoShadingFieldItem.h"
#include "vorel/VoSurface.h"
#include "vorel/VoSurfaceNode.h"
#include "vorel/VoTexture.h"

class Looks : public Nodes {
 protected:
    template <class Class = VoShader>
    static std::unique_ptr<Class> made(const char* name = nullptr) {
        auto made = std::make_unique<Class>();
        EXPECT_EQ(made->create(), kSuccess);
        if (name) {
            EXPECT_EQ(made->setName(name), kSuccess);
        }
        return made;
    }
    template <class Owner>
    static std::unique_ptr<VoTexture> added(Owner& owner, const char* field, const char* kind) {
        VoTexture* texture = nullptr;
        EXPECT_EQ(owner.addTexture(field, kind, &texture), kSuccess) << field << " " << kind;
        return std::unique_ptr<VoTexture>(texture);
    }

    /// A surface in the scene.
    struct Sphere {
        Sphere() {
            const double centre[] = {0, 0, 0};
            EXPECT_EQ(surface.createSphere(centre, 1), kSuccess);
            EXPECT_EQ(node.create(&surface), kSuccess);
        }
        /// Names of what it wears, from the top down.
        std::string worn() const {
            std::string names;
            std::unique_ptr<VoShader> shader(surface.firstShader());
            while (shader) {
                names += (names.empty() ? "" : " ") + std::string(shader->name());
                shader.reset(surface.nextShader(shader.get()));
            }
            return names;
        }
        VoSurface surface;
        VoSurfaceNode node;
    };

    static std::string nameOf(VoObject* taken) {
        const std::unique_ptr<VoObject> object(taken);
        return object ? object->name() : "";
    }
};
