#include "references/conversion.h"

#include <algorithm>
#include <type_traits>

#include "files/translation/dt_options.h"

namespace qxDMD {

namespace {

/// `visit(name, value)` for each option of a format. Their names begin with it.
template <class Visit>
void eachOption(std::string_view format, VoRetrieveOptions& options, Visit visit) {
    const auto belongs = [&](std::string_view name) {
        return !format.empty() && name.starts_with(format) && name.substr(format.size()).starts_with('_') &&
               !name.ends_with("_log") && !name.ends_with("_naming_scheme");
    };
#define OPTION(type, name, value) \
    if (belongs(#name)) visit(std::string_view(#name), options.name);
#define SETTING OPTION
#include "vorel/VoRetrieveOptions.def"
#undef SETTING
#undef OPTION
}

}  // namespace

RefConversion REF_conversion(std::string_view format) {
    RefConversion conversion;
    conversion.format = format;
    eachOption(format, dt_options.retrieve, [&]<class Value>(std::string_view name, const Value& value) {
        conversion.names.emplace_back(name);
        if constexpr (std::is_same_v<Value, const char*>) {
            conversion.values.push_back(static_cast<double>(conversion.texts.size()));
            conversion.texts.emplace_back(value ? value : "");
        } else {
            conversion.values.push_back(static_cast<double>(value));
        }
    });
    return conversion;
}

void REF_apply_conversion(const RefConversion& conversion) {
    VoRetrieveOptions options = dt_options.retrieve;
    eachOption(conversion.format, options, [&]<class Value>(std::string_view name, Value& value) {
        const auto found = std::ranges::find(conversion.names, name);
        const auto place = static_cast<size_t>(found - conversion.names.begin());
        if (place >= std::min(conversion.names.size(), conversion.values.size())) return;
        const double number = conversion.values[place];
        if constexpr (std::is_same_v<Value, const char*>) {
            if (number >= 0 && number < static_cast<double>(conversion.texts.size()))
                value = conversion.texts[static_cast<size_t>(number)].c_str();
        } else if (number > -1e9 && number < 1e9) {
            value = static_cast<Value>(number);
        }
    });
    setRetrieveSettings(options);
}

}  // namespace qxDMD
