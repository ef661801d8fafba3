// Everything that a scene shows as one STL file.
#pragma once
#include <functional>
#include <string>

struct Dag_node;

namespace qxDMA {

struct StlSceneOptions {
    double tolerance = 0.01;  ///< in the world
    double scale = 1;
    bool text = false;
    /// Is told the percentage done, on the caller's thread; false stops the work.
    std::function<bool(int percent)> progress;
};

enum class StlOutcome { Written, Nothing, NotTessellated, NotWritten, Stopped };

/// The surfaces, shells, meshes and polysets below a node, or in the current scene for null, each wherever it appears.
/// Invisible ones are left out. Unless everything went well the file that was there stays.
StlOutcome writeStlScene(Dag_node* top, const std::string& path, const StlSceneOptions& options);

}  // namespace qxDMA
