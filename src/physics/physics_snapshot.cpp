#include "physics/physics_snapshot.h"

#include <BulletSoftBody/btSoftRigidDynamicsWorld.h>
#include <LinearMath/btSerializer.h>

#include "physics/physics_scene.h"

mm_buffer take_physics_snapshot(mm_physics_scene& physics)
{
    physics.wait_for_step();
    btDefaultSerializer serializer;
    physics.library_world()->serialize(&serializer);
    mm_buffer snapshot;
    snapshot.resize(static_cast<uint32_t>(serializer.getCurrentBufferSize()));
    std::memcpy(snapshot.data, serializer.getBufferPointer(), snapshot.size);
    return snapshot;
}
