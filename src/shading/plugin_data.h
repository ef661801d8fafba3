// What rendering plug-ins keep with shaders, environments, layered and switch shaders: values by name that mean nothing here,
// some of them connected to those of others.
#pragma once
#include <cstdint>
#include <functional>
#include <list>
#include <map>
#include <string>
#include <string_view>
#include <vector>

class AR_PluginShaderInfo;
struct IR_ShaderEntry;

struct AR_PluginShader {
    std::string name;
    uint64_t valueA = 0, valueB = 0;
    bool flagA = false, flagB = false;
    std::string data;

    // Each end of a connection knows the other, so that either can go.

    const std::vector<AR_PluginShader*>& connections() const { return m_connections; }
    void connect(AR_PluginShader* target);
    void disconnect(AR_PluginShader* target);
    const std::vector<AR_PluginShader*>& users() const { return m_users; }

    AR_PluginShaderInfo* owner = nullptr;

    AR_PluginShader() = default;
    AR_PluginShader(const AR_PluginShader&) = delete;
    ~AR_PluginShader();

 private:
    std::vector<AR_PluginShader*> m_connections, m_users;
};

class AR_PluginShaderInfo {
 public:
    AR_PluginShaderInfo() = default;
    AR_PluginShaderInfo(const AR_PluginShaderInfo& other) { *this = other; }
    /// Takes over what the other has. Parameters that it lacks stay.
    AR_PluginShaderInfo& operator=(const AR_PluginShaderInfo& other);
    /// Only names and data count.
    bool operator==(const AR_PluginShaderInfo& other) const;

    const std::list<AR_PluginShader>& parameters() const { return m_parameters; }
    /// Null when there is none.
    AR_PluginShader* find(std::string_view name);
    AR_PluginShader& obtain(std::string_view name);

    IR_ShaderEntry* entry = nullptr;  ///< of the record that it belongs to, once that is filed

    /// To or from a packet. Connections lead to other records and aren't stored.
    template <class Io>
    requires requires { Io::isReading; }
    void fields(Io& io) {
        std::vector<Stored> all;
        for (const AR_PluginShader& each : m_parameters)
            all.push_back({each.name, each.flagA, each.flagB, {each.data.begin(), each.data.end()}});
        io(all);
        for (const Stored& each : all) {
            AR_PluginShader& parameter = obtain(each.name);
            parameter.flagA = each.flagA;
            parameter.flagB = each.flagB;
            parameter.data.assign(each.data.begin(), each.data.end());
        }
    }

 private:
    struct Stored {
        std::string name;
        bool flagA = false, flagB = false;
        std::vector<uint8_t> data;

        template <class Io>
        void fields(Io& io) {
            io(name, flagA, flagB, data);
        }
    };

    std::list<AR_PluginShader> m_parameters;
};

/// Null for textures and lights, which have none.
AR_PluginShaderInfo* getPluginShaderInfo(IR_ShaderEntry* entry);

/// What rendering plug-ins keep with a scene as a whole: bytes by name.
using AR_PluginData = std::map<std::string, std::string, std::less<>>;
/// Of the current universe; null without one.
AR_PluginData* AR_plugin_data();
