"""The hull blocks: boxes that a plane cuts, in lengths of one, two and four voxels.

The solid part of a block lies behind the plane. A wedge rises toward +z, a pyramid's corner is at +x and +z, and long
blocks extend from their first voxel toward -x and -z.
"""

import functools
import itertools
import pathlib
import re

from world.lib.definition import (BACK, DOWN, FRONT, FULL, LEFT, ORIGIN, RIGHT, SIDES, UP, closed, rotate_surface_point,
                                  row_flags, solid, surface, write_definition)

BODY = pathlib.Path(__file__).parents[3] / "src/vehicle"
CORNERS = list(itertools.product((-1, 1), repeat=3))

# By block type: the name, and the extents in x and z.
BLOCKS = [("01_block", 1, 1), ("02_wedge", 1, 1), ("03_pyramid", 1, 1), ("04_invpyramid", 1, 1),
          ("05_wedge_2", 1, 2), ("06_pyramid_2", 1, 2), ("07_invpyramid_2", 1, 2),
          ("08_wedge_4", 1, 4), ("09_pyramid_4", 1, 4), ("10_invpyramid_4", 1, 4),
          ("11_pyramid_2x2", 2, 2), ("12_pyramid_2x4", 2, 4), ("13_pyramid_4x4", 4, 4),
          ("14_invpyramid_2x2", 2, 2), ("15_invpyramid_2x4", 2, 4), ("16_invpyramid_4x4", 4, 4)]


def dot(a, b):
    return sum(x * y for x, y in zip(a, b))


@functools.cache
def read_vectors(source, table):
    """Returns the integer vectors in each row of one of the game's shape tables."""
    text = (BODY / source).read_text().split(f"constexpr {table}[] = {{", 1)[1].split("};", 1)[0]
    rows = re.findall(r"^ *\{(?:\d+, )?(\{.*\})\},?", text, re.M)
    return [[tuple(map(int, vector)) for vector in re.findall(r"\{(-?\d+), (-?\d+), (-?\d+)\}", row)] for row in rows]


def find_physics_shape(normal, distance):
    cuts = read_vectors("body/voxels/vehicle_body_physics_cells.cpp", "cut_shape cut_shapes")
    return 1 + next(i for i, (cut, point) in enumerate(cuts) if cut == normal and dot(cut, point) == distance)


def find_surface(normal, polygon):
    """Returns the shape, orientation and rotation of the surface that covers a polygon of a voxel."""
    for shape, row in enumerate(read_vectors("framework/mesh/surface_shapes.cpp", "shape_table")):
        for orientation, rotation in itertools.product(range(6), range(4)):
            turn = functools.partial(rotate_surface_point, orientation, rotation)
            if len(row) > 3 and turn(row[0]) == normal and {turn(vertex) for vertex in row[1:]} == polygon:
                return shape, orientation, rotation
    raise ValueError(polygon)


def cut_voxel(normal, distance):
    """Returns the vertices of the solid part of a voxel that spans -1 to 1, in eighths of its side."""
    vertices = {tuple(2 * c for c in corner) for corner in CORNERS if dot(normal, corner) <= distance}
    for a, b in itertools.combinations(CORNERS, 2):
        start, end = dot(normal, a) - distance, dot(normal, b) - distance
        if len({i for i in range(3) if a[i] != b[i]}) == 1 and start * end < 0:
            vertices.add(tuple(round(2 * (x + (y - x) * start / (start - end))) for x, y in zip(a, b)))
    return vertices


def make_long_hull(cells, thick_cells):
    """Returns the watertight faces of a slope over several voxels, which the hull can't represent exactly.

    It becomes a block where the slope fills most of a voxel, and elsewhere the wall at the bottom.
    """
    walls = [surface(cell, FULL, SIDES.index(DOWN)) for cell in cells if cell not in thick_cells]
    return closed(thick_cells) + walls


def make_block(block_type, name, length_x, length_z):
    is_wedge, is_inverted = "wedge" in name, "inv" in name
    title = "Inverted pyramid" if is_inverted else name.split("_")[1].capitalize()
    if length_z > 1:
        title += f" {length_x}x{length_z}"
    slope = max(length_x, length_z)
    normal = (0 if is_wedge else -slope // length_x, slope, -slope // length_z)
    if block_type == 0:
        normal = (0, 1, 0)
    # The plane passes through the upper edge or corner of the first voxel's +z side, or for an inverted pyramid through
    # the lower corner at the far ends.
    point = (1 - 2 * length_x, -1, 1 - 2 * length_z) if is_inverted else (1, 1, 1)
    voxels, surfaces, cells, thick_cells = [], [], [], []
    for x, z in itertools.product(range(length_x), range(length_z)):
        distance = dot(normal, point) - dot(normal, (-2 * x, 0, -2 * z))
        if distance <= min(dot(normal, corner) for corner in CORNERS):
            continue
        cell = (-x, 0, -z)
        cells.append(cell)
        if distance >= 0 or cell == ORIGIN:  # at least half of the voxel is solid
            thick_cells.append(cell)
        is_full = distance >= max(dot(normal, corner) for corner in CORNERS)
        voxels.append(solid(cell, 0 if is_full else find_physics_shape(normal, distance)))
        vertices = cut_voxel(normal, distance)
        for side in (LEFT, RIGHT, DOWN, UP, BACK, FRONT):
            face = {vertex for vertex in vertices if dot(vertex, side) == 2}
            next_x, next_z = x - side[0], z - side[2]
            is_outside = side[1] or not (0 <= next_x < length_x and 0 <= next_z < length_z)
            if len(face) >= 3 and is_outside:
                surfaces.append(surface(cell, *find_surface(side, face)))
        if not is_full:
            cut = {vertex for vertex in vertices if dot(vertex, normal) == 2 * distance}
            surfaces.append(surface(cell, *find_surface(normal, cut)))
    use = "An inner corner between slopes" if is_inverted else "An outer corner between slopes"
    if is_wedge:
        use = "A slope"
    description = f"{use} of the hull" + (f", {length_x} by {length_z} blocks." if length_z > 1 else ".")
    if block_type == 0:
        description = ("A block of the hull. Boats need a hull that is closed all around, also by a deck. Open hulls fill "
                       "with water.")
    write_definition(name, title, description,
                     {"mass": len(voxels), "value": 2 * len(voxels), "block_type": block_type, "flags": row_flags("xyz"),
                      "tags": "hull,wall,floor,deck,roof,cube" if block_type == 0 else "slope,ramp" if is_wedge else "slope,corner"},
                     voxels, surfaces, buoyancy=make_long_hull(cells, thick_cells) if length_z > 1 else None)


def make():
    for block_type, block in enumerate(BLOCKS):
        make_block(block_type, *block)
