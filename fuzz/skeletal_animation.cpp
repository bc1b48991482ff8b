// Parses any bytes as an animated mesh. In an accepted one, parents precede their bones and every clip can be played.
#include "characters/skeletal_animation.h"
#include "require.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    mm_buffer file(data, static_cast<uint32_t>(size));
    c_skeletal_animation skeleton;
    if (!skeleton.load_from_memory(nullptr, file))
        return 0;
    require(skeleton.bones.size() <= max_skeleton_bones);
    for (int32_t i = 0; i < std::ssize(skeleton.bones); ++i)
        require(skeleton.bones[i].parent < i);

    c_bone_matrices local, palette, model;
    for (int32_t clip = 0; clip < static_cast<int32_t>(skeleton.clips.size()); ++clip)
    {
        skeleton.evaluate_pose(clip, clip - 1, UINT16_MAX, 20000, 0.5f, local);
        require(skeleton.compute_bone_matrices(local, &palette, model) == skeleton.bones.size());
    }
    return 0;
}
