// Subdivision bodies from files, and to them. What is read stands at the top of the scene, and has its surfaces.
#pragma once
#include <span>
#include <string>
#include <string_view>

#include "bodies/subdiv.h"

namespace qxDMD {

/// By its ending: "obj", whose unit the option "mo_importsubdiv_source_obj_unit" tells (0 millimetres, 1 centimetres, 2 metres, 3
/// kilometres, 4 inches, 5 feet), or "kpn", "kpp" and "zuz", which are our own. False where there is nothing to show; the message
/// tells why, or what was mended.
bool importSubdivFile(const std::string& path, std::string& message);

/// A body for each part of the mesh that hangs together.
bool importObjAsSubdiv(const std::string& path, double scale, std::string& message);
/// True for every text of ours, also when it holds no body.
bool importSubdivText(std::string_view text);
/// The bodies, each once, where they are in the world.
bool exportSubdivs(const std::string& path, std::span<Dag_node* const> nodes);

}  // namespace qxDMD
