// Serializes the pose and motion of bodies and ropes, for saves and for the network.
//
// Writing uses the objects' cached fields; reading posts commands to the physics world. Missing values read as 0, and a
// missing XML element changes nothing.
#pragma once

class mm_archive;
class mm_byte_stream;
class mm_physics_scene;
struct mm_physics_constraint;
struct mm_physics_rope;
struct mm_physics_scene_object;

// 64 bytes: position, rotation, linear and angular velocity.
void serialize_rigid_body_state(mm_archive& archive, const char* name, mm_physics_scene& physics,
                                mm_physics_scene_object& object);
void serialize_rigid_body_state_stream(mm_byte_stream& stream, mm_physics_scene& physics,
                                       mm_physics_scene_object& object);

// Puts the second body of a joint where the joint holds it, moving with the first one. Parts whose own state isn't
// saved need it when a vehicle has been loaded in motion, which they would otherwise slow down.
void carry_second_body(mm_physics_scene& physics, const mm_physics_constraint& joint);

// The node and link counts aren't stored, so the rope that is read into must match the one that was written.
void serialize_rope_state(mm_archive& archive, const char* name, mm_physics_scene& physics, mm_physics_rope& rope);
