// The hull shape of a convex mesh, with a wireframe derived from its faces. Include from source files only.
#pragma once

#include <BulletCollision/CollisionShapes/btConvexHullShape.h>

#include "physics/physics_scene_object.h"

class mm_physics_scene_object_convex_mesh::convex_hull final : public btConvexHullShape
{
public:
    // With face planes, edges and triangles follow the faces. Without them, consecutive pairs of points form the edges.
    explicit convex_hull(std::span<const mm_vec3d> points, std::span<const mm_plane> faces = {});

    int getNumEdges() const override { return static_cast<int>(edges.count() / 2); }
    void getEdge(int i, btVector3& a, btVector3& b) const override;

    mm_ring_queue<uint32_t> edges;          // two point indices per edge
    mm_ring_queue<uint32_t> face_triangles; // three point indices per triangle

private:
    void add_face(std::span<const mm_vec3d> points, const mm_plane& face);
};
