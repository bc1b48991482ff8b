// How bodies and ropes lie and move, as saves and the wire carry it.
//
// Writing takes what the objects show; reading posts it to the physics world. What is missing reads as 0, an XML
// element that is missing altogether changes nothing.
#pragma once

class mm_archive;
class mm_byte_stream;
class mm_physics_scene;
struct mm_physics_rope;
struct mm_physics_scene_object;

// 64 bytes: position, rotation, linear and angular velocity.
void serialize_rigid_body_state(mm_archive& archive, const char* name, mm_physics_scene& physics,
                                mm_physics_scene_object& object);
void serialize_rigid_body_state_stream(mm_byte_stream& stream, mm_physics_scene& physics,
                                       mm_physics_scene_object& object);

// For a rope with as many nodes and links as the one written: neither number is part of it.
void serialize_rope_state(mm_archive& archive, const char* name, mm_physics_scene& physics, mm_physics_rope& rope);
