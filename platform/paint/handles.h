// How layers, folders, shapes and object images of a painting are named: by their stack and their own identifier.
#pragma once
#include "base/uuid.h"

struct PntHandle {
    static constexpr qxOS::Uuid kNull{};
    static constexpr qxOS::Uuid kInvalid{0x7FFFFFFF, 0x7FFFFFFF, 0x7FFFFFFF, 0x7FFFFFFF};

    qxOS::Uuid stack = kInvalid;
    qxOS::Uuid item = kInvalid;

    friend constexpr bool operator==(const PntHandle&, const PntHandle&) = default;
};

inline constexpr PntHandle kInvalidPaintHandle{};                                        ///< names nothing
inline constexpr PntHandle kDetachedPaintHandle{PntHandle::kNull, PntHandle::kInvalid};  ///< is in no stack
