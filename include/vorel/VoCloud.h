// Scanned points, which lie beside the scene graph. VoObject.h tells how wrappers live, and VoUniverse::importCloudFile reads files.
//
//     VoCloud cloud;
//     cloud.create();
//     cloud.addPoints(0, 0, 0, 10, 10, 10, 3, xyz);
//
// Lengths are centimetres. Operations answer kInvalidWrapper, false, null or -1 when the cloud is gone. Nothing here can be undone.
#pragma once
#include "vorel/VoObject.h"

class VOREL_API VoCloud : public VoObject {
 public:
    /// The points that `subset` leaves the cloud.
    enum Subset : int {
        kInside = 0,
        kOutside = 1,
        kBoth = 2  ///< those outside become a new cloud
    };

    /// Stands for nothing yet.
    VoCloud();
    ~VoCloud() override;

    VoObjectType type() const override;
    const char* name() const override;
    /// kInvalidArgument for null.
    VoStatusCode setName(const char* name) override;
    VoStatusCode deleteObject() override;
    VoObject* copyWrapper() const override;

    /// An empty cloud, last in the scene's list. kFailure for a wrapper that stands for one already.
    VoStatusCode create();

    /// A new wrapper, for the caller to delete. Null behind the last cloud.
    VoCloud* nextCloud() const;
    /// Lets the given wrapper stand for the cloud behind its own. kFailure, and no change, behind the last one.
    VoStatusCode nextCloudD(VoCloud* cloud) const;

    // ---- Points

    int numberOfPoints() const;
    /// Fills a cloud, once. The box may be larger than the points need; those outside of it are left out. `xyz` holds three numbers for
    /// each. kInvalidArgument for a box that ends before it begins.
    VoStatusCode addPoints(double minX, double minY, double minZ, double maxX, double maxY, double maxZ,
                           int count, float* const xyz);
    /// Where they are now, in the order in which they came: as many as there are, but no more than `count`.
    VoStatusCode points(int count, float* const xyz);
    VoStatusCode boundingBox(double& minX, double& minY, double& minZ, double& maxX, double& maxY,
                             double& maxZ);

    // ---- Places. A cloud turns and grows about its pivot, which is the middle of its box at first.

    /// How far the cloud went.
    VoStatusCode translation(double& x, double& y, double& z);
    /// Takes the pivot to this place of the scene: it is no distance, unlike what `translation` answers.
    VoStatusCode setTranslation(double x, double y, double z);
    /// Degrees about x, then y, then z.
    VoStatusCode rotation(double& x, double& y, double& z);
    VoStatusCode setRotation(double x, double y, double z);
    VoStatusCode scale(double& x, double& y, double& z);
    /// Factors below a millionth become one.
    VoStatusCode setScale(double x, double y, double z);

    // ---- Seen and picked

    bool visible() const;
    /// A hidden cloud isn't picked.
    VoStatusCode setVisibility(unsigned char on);
    bool isPicked() const;
    VoStatusCode pick();
    VoStatusCode unpick();

    // ---- Parts and meshes

    /// Cuts the cloud by a box with a size; what lies on its sides is inside. With `kBoth`, `others` gets a new wrapper of the new cloud,
    /// unless it is null.
    VoStatusCode subset(Subset kept, VoCloud** others, double minX, double minY, double minZ, double maxX,
                        double maxY, double maxZ);
    /// One cloud with the points of both. The wrapper stands for it, and the given one for nothing.
    VoStatusCode merge(VoCloud* other);
    /// Polygons of a range image, on a new node "CloudMesh": of so many columns and rows, 1 to 100, one is taken. kFailure for clouds of
    /// other kinds.
    VoStatusCode tesselate(int columnStep, int rowStep, VoPolyset*& polyset);
    /// A surface laid onto the points of any cloud, on a new node "fromCloud". `triangle` is about the size of its triangles; the others
    /// count in it: `average`, from 1 to 3, is how far around a place noise is averaged, and `hole`, from 1 to 3, the radius up to which
    /// holes close. Places with fewer points around them than `fewest` are strays. 0 stands for what suits the points, each by itself.
    /// kFailure where the points lie on no surface.
    VoStatusCode tessellate(double triangle, double average, double hole, int fewest, VoMesh*& mesh);

 protected:
    friend class VoFriend;
};
