// The hull shape of a convex mesh, with the wireframe that its faces give. Source files only.
#pragma once

#include <BulletCollision/CollisionShapes/btConvexHullShape.h>

#include "physics/physics_scene_object.h"

class mm_physics_scene_object_convex_mesh::convex_hull final : public btConvexHullShape
{
public:
    /// With the planes of its faces, edges and face triangles follow the faces; without, each two points make an edge.
    explicit convex_hull(std::span<const mm_vec3d> points, std::span<const mm_plane> faces = {});

    int getNumEdges() const override { return static_cast<int>(edges.count() / 2); }
    void getEdge(int i, btVector3& a, btVector3& b) const override;

    mm_ring_queue<uint32_t> edges;          // two point indices for each
    mm_ring_queue<uint32_t> face_triangles; // three point indices for each

private:
    void add_face(std::span<const mm_vec3d> points, const mm_plane& face);
};
