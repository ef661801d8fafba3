// What random programs do with looks, lights and layers, and with what follows other things: commands, constraints and keys.
#include <array>
#include <memory>
#include <vector>

#include "program.h"
#include "vorel/VoCategory.h"
#include "vorel/VoChannel.h"
#include "vorel/VoCommand.h"
#include "vorel/VoCommandRef.h"
#include "vorel/VoCurveNode.h"
#include "vorel/VoLayer.h"
#include "vorel/VoLayeredShader.h"
#include "vorel/VoLightNode.h"
#include "vorel/VoOrientationConstraint.h"
#include "vorel/VoParamAction.h"
#include "vorel/VoPlayFrame.h"
#include "vorel/VoPointConstraint.h"
#include "vorel/VoPointLight.h"
#include "vorel/VoSet.h"
#include "vorel/VoShader.h"
#include "vorel/VoSpotLight.h"
#include "vorel/VoSurfaceNode.h"
#include "vorel/VoSwitchShader.h"
#include "vorel/VoTexture.h"
#include "vorel/VoTextureNode.h"
#include "vorel/VoUniverse.h"
#include "vorel/VoUserCommand.h"

namespace {

/// A curve one higher than the one that it follows.
class Lift final : public VoUserCommand {
 public:
    // The answers follow execute(): 0 is the good one and 1 refuses. A missing reference, a
    // reference without a node and a node that shows no curve all give 1.
    int isValid() override {
        const std::unique_ptr<VoCommandRef> from(firstConstructorRef());
        const std::unique_ptr<VoDagNode> node(from ? from->dagNode() : nullptr);
        return node && node->asCurveNodePtr() ? 0 : 1;
    }
    int execute() override {
        // The points below are sized by numberOfCVs() but filled by a call that counts multiples.
        // Turning away curves where the two counts differ keeps that write inside the buffer.
        const std::unique_ptr<VoCurve> read = curveOf(firstConstructorRef());
        if (!read || read->form() != kOpen || read->numberOfCVs() != read->numberOfCVsInclMultiples())
            return 1;
        std::vector<double> knots(read->numberOfKnots());
        std::vector<std::array<double, 4>> points(read->numberOfCVs());
        const auto rows = reinterpret_cast<double(*)[4]>(points.data());
        read->knotVector(knots.data());
        read->CVsWorldPositionInclMultiples(rows);
        // Adding the weight instead of 1 also lifts a point by one where its coordinates are
        // stored multiplied by the weight: with weight 2 and a stored 6 the height is 3, and 8 / 2
        // is 4.
        for (auto& point : points) point[2] += point[3];
        const auto count = static_cast<int>(knots.size()), vertices = static_cast<int>(points.size());

        // The result goes into the curve that was registered as the target, so that node stays the
        // same from one execution to the next. Without such a curve the command reports failure.
        const std::unique_ptr<VoCurve> made = curveOf(firstTargetRef());
        return made ? made->replace(read->degree(), kOpen, count, knots.data(), vertices, rows) : 1;
    }

 private:
    // Takes over the reference and frees it together with the node's wrapper; only the curve's
    // wrapper goes out to the caller. A null at any stage comes out as null, so callers test just
    // the result.
    static std::unique_ptr<VoCurve> curveOf(VoCommandRef* ref) {
        const std::unique_ptr<VoCommandRef> own(ref);
        const std::unique_ptr<VoDagNode> node(own ? own->dagNode() : nullptr);
        const VoCurveNode* shown = node ? node->asCurveNodePtr() : nullptr;
        return std::unique_ptr<VoCurve>(shown ? shown->curve() : nullptr);
    }
};

// Draws a number from 1 to 5 whether or not such a layer exists, so the result may be null. The
// caller owns the wrapper.
VoLayer* anyLayer(Program& p) {
    return VoUniverse::layerByNumber(1 + static_cast<int>(p.below(5)));
}

}  // namespace

// act() draws an index into this list, so adding, removing or moving an entry changes what a given
// seed does. An action has to put up with finding nothing to work on.
const std::vector<Program::Action> Program::lookEdits = {
    // ---- Lights
    [](Program& p) {
        // The lambda is generic because the two kinds of light come as different pointer types.
        // The node has to be asked for before release(), which leaves the pointer empty.
        const auto add = [&](auto light) {
            light->create();
            p.keep(light->lightNode());
            p.keepPart(light.release());
        };
        p.below(2) ? add(std::make_unique<VoPointLight>()) : add(std::make_unique<VoSpotLight>());
    },
    [](Program& p) {
        VoLight* light = p.anyPart(&VoObject::asLightPtr);
        if (!light) return;
        light->setColor(p.number(), 3, 4);
        light->setParameter(static_cast<VoLightFields>(p.below(12)), p.number());
        // One time in four the light goes from the scene while its wrapper stays with the program,
        // until check() finds it invalid and drops it.
        if (!p.below(4)) light->deleteObject();
    },

    // ---- Layers
    [](Program& p) {
        const std::unique_ptr<VoLayer> layer(anyLayer(p));
        if (!layer) return;
        // The returns leave the whole action and throw the status away: a refused change is as
        // good an outcome here as one that is made.
        switch (p.below(6)) {
            case 0:
                return void(layer->setSymmetric(p.below(2)));
            case 1:
                return void(layer->setSymmetricOrigin(p.number(), 0, 0));
            case 2:
                return void(layer->setSymmetricNormal(p.number(), 1, 0));
            case 3:
                return void(layer->setInvisible(p.below(2)));
            case 4:
                return void(layer->setPickability(static_cast<VoLayer::VoLayerPickType>(p.below(3))));
            default:
                // The parent is drawn from the same numbers as the layer, so it may be a layer
                // that doesn't exist or the layer itself, as when both draws give 3.
                layer->assignParent(1 + static_cast<int>(p.below(5)));
        }
    },
};

// Entries build on each other through the parts that are kept: one makes a shader, and others find
// it later to texture, layer or delete it. An entry that finds nothing gives up or makes the first
// of its kind.
const std::vector<Program::Action> Program::finalLooks = {
    // ---- Commands
    [](Program& p) {
        // Registered once for the whole process and not once per program. The status is
        // remembered, so if this fails, the action does nothing in later rounds either.
        static const VoStatusCode known =
            VoCommand::add([]() -> VoUserCommand* { return new Lift; }, "random lift");
        const VoCurveNode* read = p.any(&VoObject::asCurveNodePtr);
        auto command = std::make_unique<VoCommand>();
        VoCurve line;
        VoCurveNode made;
        if (!read || known != kSuccess || command->create("random lift") != kSuccess) return;
        line.createLine(p.point().data(), p.point().data());
        made.create(&line);
        VoUserCommand* own = command->userCommand();
        if (!own) return;  // a handler deleted the stage
        // Lift reads through the first constructor reference and writes through the first target
        // reference, so both are added before the command is installed and executed.
        own->addConstructorRef(read);
        own->addTargetRef(&made);
        // A command that can't be installed is deleted at once and not kept; the unique_ptr then
        // frees its wrapper.
        if (command->install() != kSuccess) return void(command->deleteObject());
        command->execute();
        p.keepPart(command.release());
    },
    [](Program& p) {
        if (VoCommand* command = p.anyPart(&VoObject::asCommandPtr))
            p.below(2) ? void(command->execute(p.below(2))) : void(command->modified());
    },

    // ---- Constraints
    [](Program& p) {
        // The two draws are independent, so a node may be asked to follow itself.
        VoDagNode *held = p.anyNode(), *at = p.anyNode();
        if (!held || !at) return;
        const auto add = [&](auto made) {
            made->create(held, at);
            p.keepPart(made.release());
        };
        p.below(2) ? add(std::make_unique<VoPointConstraint>())
                   : add(std::make_unique<VoOrientationConstraint>());
    },
    [](Program& p) {
        auto* constraint = p.anyPart(&VoObject::asConstraintPtr);
        if (!constraint) return;
        if (!p.below(4)) return void(constraint->deleteObject());
        constraint->setOn(p.below(2));
        // Weights run from 1 to 5, so a constraint is switched off only by setOn() and never by a
        // weight of zero.
        constraint->setWeight(1 + static_cast<double>(p.below(5)));
    },

    // ---- Shaders
    [](Program& p) {
        auto shader = std::make_unique<VoShader>();
        shader->create();
        p.keepPart(shader.release());
    },
    [](Program& p) {
        // Each list has four entries, and the draws with below(4) rely on that; a longer list
        // needs its draws changed too.
        static constexpr const char *models[] = {"PHONG", "LAMBERT", "BLINN", "lightsource"},
                                    *fields[] = {"color", "bump", "transparency", "incandescence"},
                                    *kinds[] = {"File", "Checker", "Bulge", "Wood"};
        VoShader* shader = p.anyPart(&VoObject::asShaderPtr);
        if (!shader) return;
        // Starts as null so that keepPart() isn't handed an unset pointer when addTexture() gives
        // no texture.
        VoTexture* texture = nullptr;
        switch (p.below(6)) {
            case 0:
                return void(shader->setShadingModel(models[p.below(4)]));
            case 1:
                shader->addTexture(fields[p.below(4)], kinds[p.below(4)], &texture);
                return p.keepPart(texture);
            case 2:
                return void(shader->removeTexture(fields[p.below(4)]));
            case 3:
                return p.keepPart(shader->copyObject());
            case 4:
                return void(shader->deleteObject());
            default:
                shader->setParameter(static_cast<VoShadingFields>(p.below(60)), p.number());
        }
    },
    [](Program& p) {
        const VoShader* shader = p.anyPart(&VoObject::asShaderPtr);
        const std::unique_ptr<VoSurface> surface = p.anySurface();
        if (!shader || !surface) return;
        p.below(2) ? surface->assignShader(shader) : surface->layerShader(shader);
        // What the surface answers is kept as well, so later actions also work on shaders that
        // were reached through a surface and not made directly.
        p.keepPart(surface->firstShader());
        if (VoLight* light = p.anyPart(&VoObject::asLightPtr)) light->linkObjectToLight(surface.get());
    },
    [](Program& p) {
        auto* layered = p.anyPart(&VoObject::asLayeredShaderPtr);
        const VoShader* shader = p.anyPart(&VoObject::asShaderPtr);
        if (!layered) {
            auto made = std::make_unique<VoLayeredShader>();
            made->create();
            return p.keepPart(made.release());
        }
        // Two draws in three add and one removes, so the layers tend to fill up. The shader to
        // remove need not be among them.
        if (shader) p.below(3) ? layered->addShader(shader) : layered->removeShader(shader);
        if (!p.below(6)) layered->deleteObject();
    },

    [](Program& p) {
        const VoShader* shader = p.anyPart(&VoObject::asShaderPtr);
        auto* choice = p.anyPart(&VoObject::asSwitchShaderPtr);
        if (!choice) {
            auto made = std::make_unique<VoSwitchShader>();
            made->create();
            return p.keepPart(made.release());
        }
        if (shader) p.below(3) ? choice->addShader(shader) : choice->removeShader(shader);
        // This runs whatever happened above: the shader may be null, or the one that was just
        // removed.
        choice->setActiveShader(shader);
        if (const auto surface = p.anySurface()) surface->assignSwitchShader(choice);
        // Comes after the assignment, so a surface may lose the switch shader that it was given a
        // moment ago.
        if (!p.below(6)) choice->deleteObject();
    },
    [](Program& p) {
        VoTexture* texture = p.anyPart(&VoObject::asTexturePtr);
        const std::unique_ptr<VoTextureNode> place(texture ? texture->textureNode() : nullptr);
        if (!texture) return;
        if (place) p.below(4) ? place->setTranslation(p.number(), 2, 3) : place->deleteObject();
        // Deleting the placement, or a handler that edits in answer, may have taken the texture
        // along, so it is tested again before it is used.
        if (!VoIsValid(texture)) return;
        VoTexture* within = nullptr;
        texture->addTexture("color1", "Wood", &within);
        p.keepPart(within);
    },

    [](Program& p) {
        VoParamAction action;
        // Keys lie at 0, 10 and 20, while the frame shown below is drawn from 0 to 24, so frames
        // between the keys and after the last one both occur.
        for (const double time : {0, 10, 20}) action.addKeyframe(time, p.number());
        auto channel = std::make_unique<VoChannel>();
        if (VoDagNode* node = p.anyNode()) channel->create(node, static_cast<int>(p.below(9)), &action);
        // The channel is kept even when there was no node to create it on; check() drops parts
        // that aren't valid before it reads the others.
        p.keepPart(channel.release());
        VoPlayFrame().viewFrame(static_cast<double>(p.below(25)), p.below(2));
    },
    [](Program& p) {
        VoCommand* command = p.anyPart(&VoObject::asCommandPtr);
        if (!command) return;
        p.below(2) ? void(command->undo()) : void(command->deleteObject());
    },
    [](Program& p) {
        auto* category = p.anyPart(&VoObject::asCategoryPtr);
        if (!category) {
            auto made = std::make_unique<VoCategory>();
            made->create();
            return p.keepPart(made.release());
        }
        const std::unique_ptr<VoLayer> layer(anyLayer(p));
        // Members are named by layer number and not by wrapper, so the layer's wrapper may go at
        // the end of the action. A removal may be of a layer that was never a member.
        if (layer)
            p.below(2) ? category->addMember(layer->number()) : category->removeMember(layer->number());
        if (!p.below(6)) category->deleteObject();
    },
};
