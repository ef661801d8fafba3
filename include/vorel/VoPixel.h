// A pixel of the pictures that programs hand over and get.
#pragma once

struct VoPixel {
    unsigned char red, green, blue, alpha;
};
