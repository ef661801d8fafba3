// The graph runner of tests/bridge/runner, installed for a test, and scripts for it.
#pragma once
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <string>

#include "base/os/files.h"
#include "base/os/system.h"
#include "vorel/VantorConnector.h"

namespace bridge_test {

inline constexpr qxVantor::Uuid kSession{1, 2, 3, 4};
// Passed wherever a shape wants a matrix, so that sending moves nothing.
inline constexpr double kIdentity[4][4] = {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}};

class Folder {
 public:
    // The folder's name is the temporary one with ".d" added. The destructor cuts these 2 letters
    // off again to remove a file of the bare name too; remove doesn't mind if there is none.
    Folder() : m_path(qxOS::CreateTemporaryFileName() + ".d") {
        std::filesystem::create_directories(m_path);
        setVorelLocation(m_path);
        install(VOREL_GRAPH_RUNNER);
    }
    ~Folder() {
        setVorelLocation();
        std::filesystem::remove_all(m_path);
        std::filesystem::remove(m_path.substr(0, m_path.size() - 2));
    }

    /// Another program in the runner's place.
    void install(const std::string& program) const {
        const std::string place = qxOS::AppMain::getInstance().getResourcesDirectory() + "/Vantor/Vantor IPC";
        std::filesystem::create_directories(place);
        for (const char* name : {"/VantorVorelRunner", "/VantorVorel"}) {
            // create_symlink fails if the name is taken. remove takes away the link, not the
            // program behind it, and the new link may point to nothing, which one test wants.
            std::filesystem::remove(place + name);
            std::filesystem::create_symlink(program, place + name);
        }
    }
    std::string write(const std::string& name, const std::string& text) const {
        const std::string path = m_path + "/" + name;
        // The stream is a temporary, so the file is written and closed before the path is
        // returned. Older text under this name is replaced.
        std::ofstream(path) << text;
        return path;
    }
    std::wstring script(const std::string& name, const std::string& text) const {
        const std::string path = write(name, text);
        // Widened letter by letter, which is right for ASCII paths only.
        return {path.begin(), path.end()};
    }
    // The file has the same name each time, so a second program in one folder overwrites the
    // first.
    std::string program(const std::string& text) const {
        const std::string path = write("program", "#!/bin/sh\n" + text + "\n");
        std::filesystem::permissions(path, std::filesystem::perms::owner_all);
        return path;
    }

 private:
    std::string m_path;
};

/// A picked object with this shape.
class Picked final : public qxVantor::EntityContext {
 public:
    explicit Picked(std::shared_ptr<qxVantor::GeometryContainer> shape) : m_shape(std::move(shape)) {}
    // The same for every object, whatever its shape.
    qxVantor::ContextInfo getContextInfo() const override {
        return {qxVantor::GeometryContextType::Curve, {9}};
    }
    std::shared_ptr<qxVantor::GeometryContainer> getGeometry() const override { return m_shape; }
    bool isValid() const override { return true; }

 private:
    std::shared_ptr<qxVantor::GeometryContainer> m_shape;
};

}  // namespace bridge_test
