// Dumps of kernel objects for people and bug reports. The text names every number in full, so that nothing is lost.
#pragma once
#include <cstdio>

#include "nurbs/fwd.h"

/// 0, or -1 when there is nothing to write or the file didn't take it all.
int zq_write(const zq_ob* object, FILE* file);

/// The same text line by line to the hook; without one to the standard output. At most `lines` lines, all for -1.
int zq_print(const zq_ob* object, int lines);
void zq_init_prstr(void (*hook)(const char* line));

/// Raw numbers, for what commands keep beside their dumps.
int zq_fwrite_ints(const int* values, int count, FILE* file);
int zq_fwrite_doubles(const double* values, int count, FILE* file);
