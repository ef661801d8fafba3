// The cameras of a scene by their numbers. A number stays with its camera: the animation of windows names cameras by it.
#pragma once
#include <cstdint>
#include <map>
#include <unordered_map>

struct AR_camera_info;
struct VO_Universe;

struct CameraList {
    using Numbers = std::map<int32_t, AR_camera_info*>;
    const Numbers& byNumber() const { return m_byNumber; }
    /// The end for a camera that isn't listed.
    Numbers::const_iterator find(const AR_camera_info* camera) const;

    /// False when the number is taken, or the camera listed already.
    bool add(int32_t number, AR_camera_info* camera);
    void remove(const AR_camera_info* camera);
    /// The lowest, from 1, that neither list has given out.
    int32_t freeNumber(const CameraList* other) const;

 private:
    Numbers m_byNumber;
    std::unordered_map<const AR_camera_info*, int32_t> m_numbers;
    mutable int32_t m_lowestFree = 1;  ///< at least
};

// Of the current universe.

/// Lists a camera under the lowest number, from 1, that neither this scene nor the other one has given out. Answers the number
/// that a listed camera has already, and 0 for null.
int32_t CAM_create(AR_camera_info* camera, const VO_Universe* other = nullptr);
/// 0 for cameras that aren't listed.
int32_t CAM_find_id(const AR_camera_info* camera);
AR_camera_info* CAM_find_by_id(int32_t number);
/// Behind the camera, or the first one for null. Cameras that only undo or redo can bring back are left out.
AR_camera_info* CAM_next_listed(const AR_camera_info* camera);
/// Any of these but the one. Quick while many are deleted, from whichever end.
AR_camera_info* CAM_other_listed(const AR_camera_info* camera);
/// The camera is being freed.
void CAM_unlist(const AR_camera_info* camera);
