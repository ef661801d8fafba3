// How a file of another format was read before it became a data file: the options of that format, which can be set again.
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "base/fields.h"

namespace qxDMD {

struct RefConversion {
    std::string format;  ///< "step", "obj" ...; empty for native scenes
    std::vector<std::string> names, texts;
    std::vector<double> values;  ///< of each; texts have their place among those
};
template <class Io>
void fields(Io& io, RefConversion& c) {
    io("format", c.format);
    io("names", c.names);
    io("texts", c.texts);
    io("values", c.values);
}

/// As the options are now. Without names for a format that has none. How much is logged isn't part of it.
RefConversion REF_conversion(std::string_view format);
/// Options that there aren't any more are passed over, as are places that don't exist.
void REF_apply_conversion(const RefConversion& conversion);

}  // namespace qxDMD
