// The image files that textures show. Each is in memory once, however many show it.
#pragma once
#include <memory>
#include <string>

class SampledImage;

/// The picture of that name, found as AR_expand_image_name does. A file that changed is read again; whoever holds the old
/// picture keeps it. For one that is missing or can't be read the user gets a warning, once, and everyone a question mark. Null
/// without a name, and for pictures of more than 8192 pixels each way.
std::shared_ptr<const SampledImage> AR_picture(const std::string& name);
/// The library wrote the file itself: within a second, nothing else tells that it is another one.
void AR_picture_written(const std::string& path);
/// How many were: what was prepared before may show older ones.
int AR_pictures_written();
