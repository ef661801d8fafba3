// A layer of the scene, or a folder of layers. Objects name their layer by its number: 0 is the default layer, which can't
// be deleted, renamed or moved.
//
// A wrapper stands for the number. Operations on a layer that isn't there any more answer kInvalidWrapper, null, -1 or false. Changes can
// be undone, except which layers are picked, and the start number.
#pragma once
#include "vorel/VoObject.h"

class VOREL_API VoLayer : public VoObject {
 public:
    enum VoLayerPickType : int {
        kLayerNotPickable = 0,  ///< by users; VoPickable::pick takes what lies on it all the same
        kLayerReference = 1,    ///< pickable and marked to be snapped to
        kLayerPickable = 2,
    };

    /// Stands for nothing yet.
    VoLayer();

    // Each makes a layer, for which this wrapper stands from then on. Without a name it gets one with its number.
    // kAlreadyCreated when the wrapper stands for one, kFailure when no number is free.

    /// The new layer becomes the one where new objects go.
    VoStatusCode create(const char* name = nullptr);
    VoStatusCode create(int& number, const char* name);
    /// kAlreadyCreated also when there is a layer of that number.
    VoStatusCode create(int number);
    VoStatusCode createFolder(const char* name = nullptr);
    VoStatusCode createFolder(int& number, const char* name);

    VoObjectType type() const override;
    /// -1 for an invalid wrapper.
    int number() const;
    const char* name() const override;
    /// The layer gets a number behind its name when that is taken: read it back.
    VoStatusCode setName(const char* name) override;
    /// What is on the layer moves to the default layer.
    VoStatusCode deleteObject() override;
    VoObject* copyWrapper() const override;

    // ---- The tree of folders. The wrappers are new ones, for the caller to delete; null when there is none.

    bool isFolder() const;
    VoLayer* nextLayer() const;
    VoLayer* prevLayer() const;
    VoLayer* childLayer() const;
    VoLayer* parentLayer() const;

    // Moves name the other layer by its number. kFailure for the default layer, for what is no folder, and for a folder that would
    // come to lie in itself.
    VoStatusCode assignChild(int layer);
    VoStatusCode assignParent(int folder);
    /// Puts the other layer before this one, or behind it.
    VoStatusCode assignSiblingOnLeft(int layer);
    VoStatusCode assignSiblingOnRight(int layer);

    // ---- What the layer does to the objects on it

    bool invisible() const;
    /// kFailure when it is so already.
    VoStatusCode setInvisible(bool on);
    VoStatusCode pickability(VoLayerPickType& type) const;
    VoStatusCode setPickability(VoLayerPickType type);
    bool playback() const;
    VoStatusCode setPlayback(bool on);

    /// The user has selected the layer itself.
    bool isPicked() const;
    VoStatusCode pick();
    VoStatusCode unpick();
    bool visibleInLayerBar() const;
    VoStatusCode setVisibleInLayerBar(bool on);

    /// The colour shown: that of the outermost folder with one, else the layer's own. kFailure when there is none.
    VoStatusCode customColor(unsigned char& red, unsigned char& green, unsigned char& blue,
                             unsigned char& alpha) const;
    VoStatusCode setCustomColor(unsigned char red, unsigned char green, unsigned char blue,
                                unsigned char alpha);

    // ---- The plane that objects on a symmetric layer are reflected in. kInvalidWrapper also for layers that aren't.
    // What lies on such a layer is shown reflected from the moment it comes there; instances all as the first of them.

    bool isSymmetric() const;
    VoStatusCode setSymmetric(bool on);
    VoStatusCode symmetricOrigin(double& x, double& y, double& z) const;
    VoStatusCode symmetricNormal(double& x, double& y, double& z) const;
    VoStatusCode setSymmetricOrigin(double x, double y, double z);
    VoStatusCode setSymmetricNormal(double x, double y, double z);

    // ---- Kept for programs that ask. Layers have no numbered colour, and always show instances; nodes are picked by themselves.

    int color() const;                 ///< -1
    VoStatusCode setColor(int color);  ///< kFailure, as the next
    VoStatusCode pickNodesOnLayer();
    bool drawInstances() const;  ///< true
    VoStatusCode setDrawInstances(bool on);

    /// The number that the next new layer gets, from 1 to 65534.
    static int startNumber();
    static VoStatusCode setStartNumber(int number);

 private:
    friend class VoFriend;
    VoStatusCode bind(int number, const char* name);
    VoLayer* neighbour(int (*numberOf)(int number)) const;
};
