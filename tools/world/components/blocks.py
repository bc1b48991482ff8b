"""The hull blocks."""

import itertools

from world.lib.definition import solid, surface, surface_of, write_definition


def make():
    corners = list(itertools.product((-1, 1), repeat=3))
    for block_type, (name, title, is_solid, physics) in enumerate([
            ("01_block", "Block", lambda x, y, z: True, (0,)),
            ("02_wedge", "Wedge", lambda x, y, z: y <= z, (1,)),
            # The physics shape has its solid corner at +x.
            ("03_pyramid", "Pyramid", lambda x, y, z: x + y - z <= -1,
             (2, {"00": "0", "02": 1, "20": -1, "22": "0"}))]):
        kept = [corner for corner in corners if is_solid(*corner)]
        faces = []
        for axis, side in itertools.product(range(3), (-1, 1)):
            face = [corner for corner in kept if corner[axis] == side]
            if len(face) >= 3:
                faces.append((tuple(side * int(i == axis) for i in range(3)), face))
        if block_type == 1:
            faces.append(((0, 1, -1), [corner for corner in kept if corner[1] == corner[2]]))
        if block_type == 2:
            faces.append(((1, 1, -1), [(x, y, z) for x, y, z in kept if x + y - z == -1]))
        write_definition(name, title, f"A {title.lower()} of the hull.",
                         {"mass": 1, "value": 2, "block_type": block_type}, [solid((0, 0, 0), *physics)],
                         [surface((0, 0, 0), *surface_of(*face)) for face in faces])
