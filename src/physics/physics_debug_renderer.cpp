#include "physics/physics_debug_renderer.h"

#include <BulletSoftBody/btSoftBodyHelpers.h>
#include <BulletSoftBody/btSoftRigidDynamicsWorld.h>

#include "foundation/math/values.h"
#include "physics/library/conversion.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"

namespace
{

uint8_t color_byte(btScalar component)
{
    return static_cast<uint8_t>(truncate_to_i32(component * 255));
}

btVector3 color_of_state(int activation_state)
{
    switch (activation_state)
    {
    case ACTIVE_TAG:
        return {1, 1, 1};
    case ISLAND_SLEEPING:
        return {0, 1, 0};
    case WANTS_DEACTIVATION:
        return {0, 1, 1};
    case DISABLE_SIMULATION:
        return {1, 1, 0};
    default:
        return {1, 0, 0};
    }
}

} // namespace

mm_physics_debug_renderer::mm_physics_debug_renderer(line_function draw_line, const mm_vec3d& camera_position,
                                                     mm_physics_scene& physics, int mode, float draw_distance)
    : draw_line(std::move(draw_line)),
      camera_position(camera_position),
      world(*physics.library_world()),
      mode(mode),
      draw_distance(draw_distance)
{
    world.setDebugDrawer(this);
}

mm_physics_debug_renderer::~mm_physics_debug_renderer()
{
    world.setDebugDrawer(nullptr);
}

void mm_physics_debug_renderer::draw_world(bool static_objects)
{
    for (const btVector3& axis : {btVector3(1, 0, 0), btVector3(0, 1, 0), btVector3(0, 0, 1)})
        drawLine({0, 0, 0}, axis, axis);
    const btVector3 camera = to_bt_vector(camera_position);
    for (int i = 0; i < world.getNumCollisionObjects(); ++i)
    {
        btCollisionObject& object = *world.getCollisionObjectArray()[i];
        if (object.getCollisionFlags() & physics_flag_not_drawn || object.isStaticObject() != static_objects)
            continue;
        if (object.getWorldTransform().getOrigin().distance2(camera) < btScalar(draw_distance) * draw_distance)
            draw_object(object);
    }
    for (int i = 0; i < world.getSoftBodyArray().size(); ++i)
    {
        btSoftBodyHelpers::DrawFrame(world.getSoftBodyArray()[i], this);
        btSoftBodyHelpers::Draw(world.getSoftBodyArray()[i], this, world.getDrawFlags());
    }
}

void mm_physics_debug_renderer::draw_object(btCollisionObject& object)
{
    if (mode & DBG_DrawWireframe)
        world.debugDrawObject(object.getWorldTransform(), object.getCollisionShape(),
                              color_of_state(object.getActivationState()));
    if (!(mode & DBG_DrawAabb))
        return;
    btVector3 min, max;
    object.getCollisionShape()->getAabb(object.getWorldTransform(), min, max);
    if (world.getDispatchInfo().m_useContinuous && btRigidBody::upcast(&object) && !object.isStaticOrKinematicObject())
    {
        btVector3 next_min, next_max;
        object.getCollisionShape()->getAabb(object.getInterpolationWorldTransform(), next_min, next_max);
        min.setMin(next_min);
        max.setMax(next_max);
    }
    const btVector3 margin(gContactBreakingThreshold, gContactBreakingThreshold, gContactBreakingThreshold);
    drawAabb(min - margin, max + margin, {1, 0, 0});
}

void mm_physics_debug_renderer::drawLine(const btVector3& from, const btVector3& to, const btVector3& color)
{
    draw_line(to_vec3d(from), to_vec3d(to), {color_byte(color.x()), color_byte(color.y()), color_byte(color.z()), 255});
}

void mm_physics_debug_renderer::drawTriangle(const btVector3& a, const btVector3& b, const btVector3& c,
                                             const btVector3& color, btScalar alpha)
{
    const mm_color8 bytes = {color_byte(color.x()), color_byte(color.y()), color_byte(color.z()), color_byte(alpha)};
    draw_line(to_vec3d(a), to_vec3d(b), bytes);
    draw_line(to_vec3d(b), to_vec3d(c), bytes);
    draw_line(to_vec3d(c), to_vec3d(a), bytes);
}

void mm_physics_debug_renderer::drawContactPoint(const btVector3& point, const btVector3& normal, btScalar, int,
                                                 const btVector3& color)
{
    drawLine(point, point + normal, color);
}
