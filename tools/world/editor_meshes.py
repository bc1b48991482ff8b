"""The meshes of the vehicle editor's overlays, gizmos and outlines. See overlay_list.h for their sizes."""

import math

from world.lib.mesh import VOXEL, Mesh

WHITE = (255, 255, 255)
FLOOR = ((70, 74, 78), (62, 66, 70))


def add_cone(mesh, base, tip, radius, sides=12):
    """Adds a cone along the y axis, between two heights."""
    ring = [(radius * math.cos(2 * math.pi * i / sides), base, radius * math.sin(2 * math.pi * i / sides))
            for i in range(sides)]
    for i in range(sides):
        mesh.add_polygon([ring[i - 1], ring[i], (0, tip, 0)], WHITE)
    return mesh.add_polygon(ring[::-1], WHITE)


def add_arc(mesh, radius, thickness, low, high, turn, sides):
    """Adds an arc with a rectangular section around the y axis."""
    def section(i):
        angle = turn * i / sides
        return [(r * math.cos(angle), y, r * math.sin(angle))
                for r, y in ((radius - thickness, low), (radius + thickness, low),
                             (radius + thickness, high), (radius - thickness, high))]

    for i in range(sides):
        a, b = section(i), section(i + 1)
        for j in range(4):
            mesh.add_polygon([b[j - 1], b[j], a[j], a[j - 1]], WHITE)
    return mesh


def make_floor():
    mesh, count = Mesh(), 8
    step = 2 / count
    for i in range(count):
        for j in range(count):
            x, z = -1 + i * step, -1 + j * step
            mesh.add_polygon([(x, 0, z), (x + step, 0, z), (x + step, 0, z + step), (x, 0, z + step)],
                             FLOOR[(i + j) % 2])
    return mesh


def make_grid():
    # Flat, because the camera is often in the grid's plane, with a line just in front of it. From there, lines along every
    # voxel would hide the middle of the vehicle.
    mesh, side, half, half_height = Mesh(), 10 * VOXEL, 0.008, 0.001
    for i in range(0, 10, 5):
        line = i * VOXEL
        mesh.add_box((line - half, -half_height, 0), (line + half, half_height, side), WHITE)
        mesh.add_box((0, -half_height, line - half), (side, half_height, line + half), WHITE)
    return mesh


def make_globe():
    """Returns three rings around the origin."""
    mesh = Mesh()
    ring = add_arc(Mesh(), 0.47, 0.03, -0.03, 0.03, 2 * math.pi, 32)
    for shift in range(3):
        first = len(mesh.vertices)
        mesh.indices += [first + i for i in ring.indices]
        mesh.vertices += [(position[shift:] + position[:shift], color, normal[shift:] + normal[:shift])
                          for position, color, normal in ring.vertices]
    return mesh


def make_move_arrow():
    # Scaled by 157 along y and by 17 across.
    length, neck = 0.0063, 0.0046
    shaft = Mesh().add_cylinder((0, neck / 2, 0), 1, 0.0011, neck, WHITE)
    return add_cone(shaft, neck, length, 0.0034)


def make_front_arrow():
    mesh = Mesh()
    for corners in ([(-0.3, 0.5), (0, 1), (0.3, 0.5)], [(-0.1, 0), (-0.1, 0.5), (0.1, 0.5), (0.1, 0)]):
        mesh.add_polygon([(x, 0, z) for x, z in corners], WHITE)
        mesh.add_polygon([(x, 0, z) for x, z in reversed(corners)], WHITE)  # seen from below
    return mesh


def make():
    half = VOXEL / 2
    meshes = {
        "unit_line": Mesh().add_box((-0.5, 0, -0.5), (0.5, 1, 0.5), WHITE),
        "plane": Mesh().add_polygon([(-half, -half, 0), (-half, half, 0), (half, half, 0), (half, -half, 0)], WHITE),
        "node_output": Mesh().add_cylinder((0, 0, 0), 2, 0.5, 1, WHITE, 16),
        "node_input": Mesh().add_box((-0.45, -0.45, -0.5), (0.45, 0.45, 0.5), WHITE),
        "node_transfer": Mesh().add_cylinder((0, 0, 0), 2, 0.5, 1, WHITE, 6),
        "centre_of_mass": make_globe(),
        "workbench_floor": make_floor(),
        "symmetry_grid": make_grid(),
        "gizmo_box": Mesh().add_box((-0.5, -0.5, -0.5), (0.5, 0.5, 0.5), WHITE),
        "move_arrow": make_move_arrow(),
        "rotate_ring": add_arc(Mesh(), 0.5, 0.01, -0.01, 0.01, 2 * math.pi, 48),
        "rotation_marker": add_arc(Mesh(), 0.1, 0.008, 0, 0.1, 1.5 * math.pi, 24),
        "front_arrow": make_front_arrow(),
    }
    for name, mesh in meshes.items():
        mesh.write(f"meshes/editor_{name}.mesh")
