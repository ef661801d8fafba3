// What carries this mark is the interface of the library; everything else stays inside.
#pragma once

#define VOREL_API __attribute__((visibility("default")))
