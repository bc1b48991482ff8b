// Draws the physics world as lines, for developers. Used where a client's frame is drawn, while no step is in flight.
#pragma once

#include <functional>

#include <LinearMath/btIDebugDraw.h>

#include "foundation/math/vector.h"

class btCollisionObject;
class btSoftRigidDynamicsWorld;
class mm_physics_scene;

class mm_physics_debug_renderer final : public btIDebugDraw
{
public:
    using line_function = std::function<void(const mm_vec3d& from, const mm_vec3d& to, mm_color8 color)>;

    // Acts as the world's debug drawer for its lifetime. The mode is a set of Bullet's debug-mode bits.
    mm_physics_debug_renderer(line_function draw_line, const mm_vec3d& camera_position, mm_physics_scene& physics,
                              int mode, float draw_distance);
    ~mm_physics_debug_renderer() override;

    // Draws the origin axes, the ropes, and either the static or the non-static objects within the draw distance.
    void draw_world(bool static_objects);

    // Called by Bullet.
    using btIDebugDraw::drawTriangle;
    void drawLine(const btVector3& from, const btVector3& to, const btVector3& color) override;
    void drawTriangle(const btVector3& a, const btVector3& b, const btVector3& c, const btVector3& color,
                      btScalar alpha) override;
    void drawContactPoint(const btVector3& point, const btVector3& normal, btScalar distance, int life_time,
                          const btVector3& color) override;
    void setDebugMode(int new_mode) override { mode = new_mode; }
    int getDebugMode() const override { return mode; }
    void reportErrorWarning(const char*) override {}
    void draw3dText(const btVector3&, const char*) override {}

private:
    void draw_object(btCollisionObject& object);

    line_function draw_line;
    mm_vec3d camera_position;
    btSoftRigidDynamicsWorld& world;
    int mode;
    float draw_distance;
};
