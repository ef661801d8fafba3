#include "vorel/VoConstructionVector.h"

#include "api/core/guards.h"
#include "display/entities/vectors.h"
#include "vorel/VoPoint.h"

VoConstructionVector::VoConstructionVector() = default;
VoConstructionVector::~VoConstructionVector() = default;

VoObjectType VoConstructionVector::type() const {
    return kConstructionVectorType;
}
VoObject* VoConstructionVector::copyWrapper() const {
    return VoFriend::constructConstructionVector(recordOf<VO_Displayable>(this));
}

VoStatusCode VoConstructionVector::create(const VoPoint* origin, const VoPoint* end) {
    if (isValid()) return kAlreadyCreated;
    std::unique_ptr<VO_Displayable> made =
        DISP_create_vector(recordOf<VO_Displayable>(origin), recordOf<VO_Displayable>(end));
    if (!made) return kInvalidArgument;
    VO_Displayable* vector = DISP_add_to_list(std::move(made));
    return vector && setData(vector) ? kSuccess : kFailure;
}
VoStatusCode VoConstructionVector::create(const VoPoint* origin, double x, double y, double z) {
    if (isValid()) return kAlreadyCreated;
    std::unique_ptr<VO_Displayable> made =
        DISP_create_vector_from_direction(recordOf<VO_Displayable>(origin), {x, y, z});
    if (!made) return kInvalidArgument;
    static_cast<DISP_Vector&>(*made).toldWhere.note(made->support(0));
    VO_Displayable* vector = DISP_add_to_list(std::move(made));
    return vector && setData(vector) ? kSuccess : kFailure;
}

namespace {

DISP_Vector* vectorOf(const VoConstructionVector* wrapper) {
    return static_cast<DISP_Vector*>(recordOf<VO_Displayable>(wrapper));
}

}  // namespace

VoPoint* VoConstructionVector::origin() const {
    const DISP_Vector* vector = vectorOf(this);
    return vector ? VoFriend::constructPoint(vector->start()) : nullptr;
}
VoPoint* VoConstructionVector::end() const {
    const DISP_Vector* vector = vectorOf(this);
    return vector ? VoFriend::constructPoint(vector->end()) : nullptr;
}

VoStatusCode VoConstructionVector::vector(double& x, double& y, double& z) const {
    const DISP_Vector* vector = vectorOf(this);
    if (!vector) return kInvalidWrapper;
    if (vector->end()) return kFailure;
    qxLinear::Vector way = vector->told;
    vector->direction(way);
    x = way[0], y = way[1], z = way[2];
    return kSuccess;
}
VoStatusCode VoConstructionVector::setVector(double x, double y, double z) {
    DISP_Vector* vector = vectorOf(this);
    if (!vector) return kInvalidWrapper;
    if (vector->end()) return kFailure;
    return DISP_vector_set_direction(vector, {x, y, z}) ? kSuccess : kInvalidArgument;
}
