"""Powered sliding doors."""

from world.lib.definition import ELECTRIC, ON_OFF, SIDES, closed, node_in, solid, write_definition
from world.lib.mesh import METAL, PAINT, Mesh
from world.lib.xml import vector


def make_door(name, title, description, plane, width, height, price):
    """Writes a door that slides along z inside a frame. `plane` holds the axes of its normal and of its height."""
    normal, up = plane
    place = lambda along, high: tuple(along if axis == 2 else high if axis == up else 0 for axis in range(3))
    half_width, half_height = width // 2, height // 2
    ring = [place(along, high) for along in range(-half_width - 1, half_width + 2)
            for high in range(-half_height - 1, half_height + 2)
            if abs(along) > half_width or abs(high) > half_height]
    unit = lambda axis: [int(i == axis) for i in range(3)]
    size = [0.5 if axis == normal else width if axis == 2 else height for axis in range(3)]

    frame = Mesh()
    for cell in ring:
        frame.add_box([0.25 * c - 0.125 for c in cell], [0.25 * c + 0.125 for c in cell], PAINT)
    frame.write(f"meshes/component_{name}_frame.mesh")
    leaf = Mesh()
    leaf.add_box([-0.125 * s for s in size], [0.125 * s for s in size], METAL)
    leaf.write(f"meshes/component_{name}_leaf.mesh")
    corner = place(-half_width - 1, -half_height - 1)
    write_definition(
        name, title, description,
        {"category": 2, "type": 13, "mass": len(ring), "value": price, "door_upper_limit": width,
         "door_side_dist": width - 1, "door_up_dist": height - 1,
         "mesh_data_name": f"meshes/component_{name}_frame.mesh", "mesh_0_name": f"meshes/component_{name}_leaf.mesh"},
        [solid(cell) for cell in ring], closed(ring),
        [node_in(ON_OFF, "Open", "Opens the door while it is on.", corner, SIDES[2 * normal]),
         node_in(ELECTRIC, "Electric", "Power for the motor.", corner, SIDES[2 * normal])],
        extra=[vector("door_size", size), vector("door_normal", unit(normal)), vector("door_side", unit(2)),
               vector("door_up", unit(up)), vector("door_base_pos", place(-half_width, -half_height))])


def make():
    make_door("door", "Door", "A powered door, 3 wide and 7 high.", (0, 1), 3, 7, 100)
    make_door("hatch", "Hatch", "A powered hatch, 3 by 3.", (1, 0), 3, 3, 75)
