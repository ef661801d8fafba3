#include "files/native/scene_file.h"

#include <utility>

#include "base/os/files.h"

namespace {
thread_local std::string sceneFile;
}  // namespace

const std::string& hpfSceneFile() {
    return sceneFile;
}

hpfSceneFileScope::hpfSceneFileScope(const std::string& fileName)
    : m_before(std::exchange(sceneFile, fileName.empty() ? fileName : qxOS::File(fileName).getFullName())) {}
hpfSceneFileScope::~hpfSceneFileScope() {
    sceneFile = std::move(m_before);
}
