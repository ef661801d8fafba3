#include "files/translation/dt_options.h"

#include <set>
#include <string>

#include "base/os/system.h"
#include "files/iges/presets.h"
#include "files/native/interfaces.h"
#include "options/global.h"

DataTransfer_opt dt_options;

namespace {

/// Texts that programs may still hold stay.
const char* kept(const char* text) {
    static std::set<std::string> texts;
    return text ? texts.insert(text).first->c_str() : nullptr;
}

template <class Value>
Value taken(Value value) {
    return value;
}
const char* taken(const char* value) {
    return kept(value);
}

void publish(const char* name, bool value) {
    tuiSetBool(nullptr, name, value);
}
void publish(const char* name, int value) {
    tuiSetInteger(nullptr, name, value);
}
void publish(const char* name, float value) {
    tuiSetFloat(nullptr, name, value);
}
void publish(const char* name, const char* value) {
    tuiSetString(nullptr, name, value);
}

template <class Value>
void readOption(const char* name, Value& value) {
    int number = 0;
    if (tuiGetInteger(nullptr, name, &number)) value = static_cast<Value>(number);
}
void readOption(const char* name, float& value) {
    tuiGetFloat(nullptr, name, &value);
}
void readOption(const char* name, const char*& value) {
    if (tuiGetString(nullptr, name, &value)) value = kept(value);
}

/// What the native reader goes by.
void tellNativeReader() {
    const VoRetrieveOptions& o = dt_options.retrieve;
    hpf_retrieveOptions = {o.create_new_stage,
                           o.wire_keepwin,
                           o.wire_keepcam,
                           o.wire_keeplights,
                           o.wire_keepshaders,
                           o.wire_keepanim,
                           o.wire_keepbackground,
                           o.render_global_flag,
                           o.wire_keep_layers,
                           o.wire_keep_bookmarks,
                           o.wire_keep_unitsTolerances};
}

/// Settings that readers and writers have in common.
template <class From, class To>
void share(const From& from, To& to) {
    to.file_type = from.file_type;
    to.plz_retrieve_log = from.plz_retrieve_log;
    to.plz_retrieve_invisible = from.plz_retrieve_invisible;
    to.iges_retrieve_mode = from.iges_retrieve_mode;
    to.iges_shared_setting = from.iges_shared_setting;
}

}  // namespace

#define SETTING(type, name, value) settings.name = taken(options.name);
#define OPTION SETTING

bool setRetrieveSettings(const VoRetrieveOptions& options) {
    if (options.iges_retrieve_scale < 0) return false;
    VoRetrieveOptions& settings = dt_options.retrieve;
#include "vorel/VoRetrieveOptions.def"
    settings.wire_keep_unitsTolerances = false;  // programs can't switch it on
    share(settings, dt_options.store);
    tellNativeReader();
    publishDataTransferOptions();
    return true;
}

bool setStoreSettings(const VoStoreOptions& options) {
    if (options.iges_store_factor < 0 || options.eai_scale < 0) return false;
    ig_vendor_load();  // or its choices would take the place of these later on
    VoStoreOptions& settings = dt_options.store;
#include "vorel/VoStoreOptions.def"
    share(settings, dt_options.retrieve);
    publishDataTransferOptions();
    return true;
}

#undef OPTION
#undef SETTING

static constinit bool importsScanData = false;

void DT_setImportFlag(bool on) {
    importsScanData = on;
}
bool DT_getImportFlag() {
    return importsScanData;
}

static constinit bool checksOrientation = false;

void DT_setCheckOrientation(bool on) {
    int always = 0, never = 0;
    qxOS::GetEnv("DT_CHECK_ORIENTATION", always, 0);
    qxOS::GetEnv("DT_NOT_CHECK_ORIENTATION", never, 0);
    checksOrientation = always == 1 || (on && never != 1);
}
bool DT_getCheckOrientation() {
    return checksOrientation;
}

void publishDataTransferOptions() {
#define SETTING(type, name, value)
#define OPTION(type, name, value) publish("mo_" #name, settings.name);
    {
        const VoRetrieveOptions& settings = dt_options.retrieve;
#include "vorel/VoRetrieveOptions.def"
    }
    {
        const VoStoreOptions& settings = dt_options.store;
#include "vorel/VoStoreOptions.def"
    }
#undef OPTION
#undef SETTING
}

void DT_resetOptions() {
#define SETTING(type, name, value)
#define OPTION(type, name, value) readOption("mo_" #name, settings.name);
    {
        VoRetrieveOptions& settings = dt_options.retrieve;
#include "vorel/VoRetrieveOptions.def"
    }
    {
        VoStoreOptions& settings = dt_options.store;
#include "vorel/VoStoreOptions.def"
    }
#undef OPTION
#undef SETTING
    tellNativeReader();
    ig_vendor_load();
    ig_vendor_apply();
}
