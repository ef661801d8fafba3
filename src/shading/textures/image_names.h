// Finding image files. Scenes name them loosely: without a folder, by their place on another machine, without the
// leading zeros of a frame's number, or as they were called before they were compressed.
#pragma once
#include <string>

/// The path of the file that is meant: where the name points, in the user's work environment, or along
/// VOREL_PIX_SEARCHPATH, whose folders are separated by ";". Empty when there is none.
std::string AR_expand_image_name(const std::string& name);
