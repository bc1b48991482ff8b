#include "physics/library/library_setup.h"

#include <BulletCollision/CollisionDispatch/btManifoldResult.h>
#include <LinearMath/btAlignedAllocator.h>

#include "foundation/containers/aligned_memory.h"
#include "physics/physics_scene.h"

void* physics_aligned_alloc(size_t size, int /*alignment*/)
{
    return mm_aligned_alloc(size);
}

void prepare_physics_library()
{
    static std::once_flag once;
    std::call_once(once,
                   []
                   {
                       btAlignedAllocSetCustom(mm_aligned_alloc, mm_aligned_free);
                       btAlignedAllocSetCustomAligned(physics_aligned_alloc, mm_aligned_free);
                       gContactAddedCallback = mm_physics_scene::contact_added_callback;
                   });
}
