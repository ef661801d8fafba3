// Point clouds by plain functions: what VoCloud does for one cloud, and what concerns all of them. Wrappers that are answered are new ones,
// for the caller to delete; null stands for no cloud, and for a scene without any. Wrappers of clouds that are gone count as null, which
// every function takes. Nothing here can be undone.
#pragma once
#include <vector>

#include "vorel/export.h"

class VoCloud;

/// An empty one, last in the list.
VOREL_API VoCloud* CD_cloud_new();
/// With three numbers for each point, in a box that may be larger. Without a box it gets that of the points. Null for no points.
VOREL_API VoCloud* CD_cloud_from_points(const char* name, int count, const float* xyz,
                                        const float* minimum = nullptr, const float* maximum = nullptr);
VOREL_API void CD_cloud_delete(VoCloud* cloud);
VOREL_API void CD_cloud_destroy(VoCloud* cloud);  ///< the same
VOREL_API void CD_cloud_delete_active();          ///< all that are picked

/// It gets a free name like this one, "cloud" for null.
VOREL_API void CD_cloud_set_name(VoCloud* cloud, const char* name);
VOREL_API const char* CD_cloud_get_name(const VoCloud* cloud);

// ---- How they are seen and picked. Active clouds are the picked ones: as a whole, or in part.

VOREL_API void CD_cloud_reset(VoCloud* cloud);  ///< visible, and not picked
VOREL_API void CD_cloud_set_visibility(VoCloud* cloud, bool on);
VOREL_API bool CD_cloud_get_visibility(const VoCloud* cloud);
VOREL_API void CD_cloud_set_visibility_all(bool on);
VOREL_API void CD_cloud_set_entire_active(VoCloud* cloud, bool on);
VOREL_API bool CD_cloud_get_entire_active(const VoCloud* cloud);
VOREL_API void CD_cloud_set_entire_active_all(bool on);
VOREL_API void CD_cloud_set_partly_active(VoCloud* cloud, bool on);
VOREL_API bool CD_cloud_get_partly_active(const VoCloud* cloud);
/// It was cut out of another one.
VOREL_API void CD_cloud_set_subset_mark(VoCloud* cloud, bool on);
VOREL_API bool CD_cloud_get_subset_mark(const VoCloud* cloud);
/// For programs alone.
VOREL_API void CD_cloud_set_user_mark(VoCloud* cloud, bool on);
VOREL_API bool CD_cloud_get_user_mark(const VoCloud* cloud);
/// All of these.
VOREL_API void CD_cloud_copy_flags(const VoCloud* from, VoCloud* to);

// ---- The list of the current scene

VOREL_API int CD_cloud_count();
VOREL_API VoCloud* CD_cloud_first();
VOREL_API VoCloud* CD_cloud_nth(int number);  ///< from 1 on
VOREL_API int CD_cloud_count_active();
VOREL_API VoCloud* CD_cloud_first_active();
/// Adds them to the list, and answers how many there are.
VOREL_API int CD_cloud_active_list(std::vector<VoCloud*>& clouds);
VOREL_API bool CD_cloud_any_visible();

// ---- Boxes: three numbers each. False, and these stay as they are, without a cloud.

VOREL_API bool CD_cloud_bounding_box(const VoCloud* cloud, double* minimum, double* maximum);
/// Around several: 0, or -1 without any.
VOREL_API int CD_cloud_list_box(int count, VoCloud* const* clouds, float* minimum, float* maximum);
/// By which the largest picked cloud fits into a box of size 1. 1 where none is picked.
VOREL_API double CD_cloud_active_scale();

/// One cloud of two or more, which are gone then. Null, with nothing changed, for fewer.
VOREL_API VoCloud* CD_cloud_merge(int count, VoCloud* const* clouds);
/// The same, and the new one is picked. 0, or -1 when nothing has changed.
VOREL_API int CD_cloud_merge_active(int count, VoCloud* const* clouds);
