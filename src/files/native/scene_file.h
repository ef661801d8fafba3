// The file that a scene goes to, or comes from: what lies beside it is named from there.
#pragma once
#include <string>

/// Its whole path, while a scene is being written or read. Empty at other times, and where it is no file.
const std::string& hpfSceneFile();

class hpfSceneFileScope {
 public:
    explicit hpfSceneFileScope(const std::string& fileName);
    ~hpfSceneFileScope();
    hpfSceneFileScope(const hpfSceneFileScope&) = delete;
    hpfSceneFileScope& operator=(const hpfSceneFileScope&) = delete;

 private:
    std::string m_before;
};
