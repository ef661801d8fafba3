// What a curve or surface was built as: an arc, a line, a conic ... A curve of several pieces has a list of attributes, one
// for each piece. They go when the curve is given another shape in a way that doesn't fit them.
//
// Operations answer kInvalidWrapper, null or 0 when the attributes are gone.
#pragma once
#include "vorel/VoObject.h"

struct Spline_surface;

class VOREL_API VoAttributes : public VoObject {
 public:
    ~VoAttributes() override;

    VoObjectType type() const override;
    VoObject* copyWrapper() const override;

    /// A new wrapper of the class that fits, for the caller to delete. Null at the end.
    VoAttributes* nextAttribute() const;

 protected:
    friend class VoFriend;
    explicit VoAttributes(Spline_surface* geometry);

    Spline_surface* m_parent;
};
