"""Sliding, hinged and docking doors, and the pieces of custom doors."""

import math

from world.lib.definition import (COMPOSITE, ELECTRIC, INVISIBLE, MECHANICS, NUMBER, ON_OFF, ORIGIN, PASSABLE, SIDES,
                                  closed, electric, node_in, node_out, row_flags, solid, span, write_definition)
from world.lib.mechanics import CAN_RENAME, COLLISION_BOX, HAS_PHYSICS, HIDDEN, PRIMARY, SECONDARY, part, sounds
from world.lib.mesh import METAL, PAINT, Mesh
from world.lib.xml import vector

LOCK = node_in(ON_OFF, "Lock", "Keeps the door from being opened.")


def describe_opening(width, height):
    return f" It is {width + 2} by {height + 2} with its frame, and {width} by {height} inside."


def make_door(name, title, description, plane, width, height, price, is_manual=False):
    """Writes a door that slides along z inside a frame. `plane` holds the axes of its normal and of its height."""
    description += describe_opening(width, height)
    normal, up = plane
    place = lambda along, high: tuple(along if axis == 2 else high if axis == up else 0 for axis in range(3))
    half_width, half_height = width // 2, height // 2
    ring = [place(along, high) for along in range(-half_width - 1, half_width + 2)
            for high in range(-half_height - 1, half_height + 2)
            if abs(along) > half_width or abs(high) > half_height]
    unit = lambda axis: [int(i == axis) for i in range(3)]
    size = [0.5 if axis == normal else width if axis == 2 else height for axis in range(3)]

    # The posts are a little wider than their voxels and the leaf is as much shorter. So its ends touch the posts while it is
    # closed, and are inside the frame and the wall, not level with them, while it is open.
    gap = 0.01
    frame = Mesh()
    for cell in ring:
        low, high = [0.25 * c - 0.125 for c in cell], [0.25 * c + 0.125 for c in cell]
        if abs(cell[up]) <= half_height:
            (high if cell[2] < 0 else low)[2] -= math.copysign(gap, cell[2])
        frame.add_box(low, high, PAINT)
    frame.write(f"meshes/component_{name}_frame.mesh")
    leaf = Mesh()
    reach = [0.125 * size[axis] - gap * (axis == 2) for axis in range(3)]
    leaf.add_box([-r for r in reach], reach, METAL)
    leaf.write(f"meshes/component_{name}_leaf.mesh")
    corner = place(-half_width - 1, -half_height - 1)
    write_definition(
        name, title, description,
        {"category": 2, "type": 51 if is_manual else 13, "flags": HAS_PHYSICS | CAN_RENAME,
         "mass": len(ring), "value": price, "tags": "sliding door" if name == "door" else "trapdoor",
         "door_upper_limit": width,
         "door_side_dist": width - 1, "door_up_dist": height - 1,
         "mesh_data_name": f"meshes/component_{name}_frame.mesh", "mesh_0_name": f"meshes/component_{name}_leaf.mesh"},
        [solid(cell) for cell in ring], closed(ring, shape=INVISIBLE),
        [LOCK._replace(voxel=corner)] if is_manual else
        [node_in(ON_OFF, "Open", "Opens the door while it is on.", corner, SIDES[2 * normal]),
         node_in(ELECTRIC, "Electric", "Power for the motor.", corner, SIDES[2 * normal])],
        buoyancy=closed(ring),
        extra=[vector("door_size", size), vector("door_normal", unit(normal)), vector("door_side", unit(2)),
               vector("door_up", unit(up)), vector("door_base_pos", place(-half_width, -half_height)),
               sounds(door=15)])


def blocks(cells, color=PAINT):
    mesh = Mesh()
    for cell in cells:
        mesh.add_cells([cell], color)
    return mesh


def make_hinged_door(name, title, description, type, nodes, price, **settings):
    """Writes a 3 x 3 door in the x-y plane whose leaf swings toward -z about its lower edge."""
    ring = [cell for cell in span((-2, -2, 0), (2, 2, 0)) if 2 in map(abs, cell)]
    part(name, title, description + describe_opening(3, 3), type=type, category=MECHANICS, mass=len(ring), value=price,
         flags=HAS_PHYSICS | CAN_RENAME, cells=ring, passable_cells=[ORIGIN], nodes=nodes, mesh=blocks(ring),
         meshes={"mesh_0": Mesh().add_box((-0.375, -0.06, -0.5), (0.375, 0.06, 0.5), METAL),
                 "mesh_1": Mesh().add_box((-0.1, 0.45, 0.12), (0.1, 0.55, 0.13), METAL).glow()},
         door_size=(3, 0.5, 4), door_side_dist=2, door_up_dist=2, door_base_pos=(-1, -1, 0),
         constraint_pos_parent=(0, -0.5, 0), connector_axis=(1, 0, 0), connector_up=(0, 1, 0),
         extra=[sounds(door=15)], **settings)


def make_panel_piece(name, title, description, cells, attributes):
    """Writes a watertight piece whose collision box is thin enough to swing past the frame."""
    reach = (0.06, 0.06, 0.06 + 0.25 * max(cell[2] for cell in cells))
    blocks(cells, METAL).write(f"meshes/component_{name}.mesh")
    attributes = {"category": MECHANICS, "mass": len(cells), "value": 5, "mesh_data_name": f"meshes/component_{name}.mesh",
                  **attributes, "flags": attributes.get("flags", 0) | COLLISION_BOX}
    write_definition(name, title, description, attributes, [solid(cell, flags=PASSABLE) for cell in cells],
                     closed(cells, shape=INVISIBLE), buoyancy=closed(cells),
                     extra=[vector("bb_physics_min", [-r for r in reach]), vector("bb_physics_max", reach)])


def make_custom_door():
    """Frame and panel pieces lie in the x-y plane, except for the hinge, which lies in the y-z plane."""
    def make_frame_piece(name, title, description, kind, cells, nodes=(), **rest):
        part(name, title, description, type=30, category=MECHANICS, mass=len(cells), value=5 * len(cells), cells=cells,
             nodes=nodes, mesh=blocks(cells), custom_door_type=kind, **rest)

    make_frame_piece("door_frame_straight", "Door Frame Edge", "A straight piece of the closed frame around a custom "
                     "door.", 0, [ORIGIN], rows="xy")
    make_frame_piece("door_frame_corner", "Door Frame Corner", "A corner of the closed frame around a custom door.", 1,
                     [ORIGIN, (-1, 0, 0), (0, 1, 0)])
    make_frame_piece("door_frame_controller", "Door Frame Controller", "A piece of a door frame that locks the panel "
                     "which fills it.", 4,
                     [ORIGIN, (-1, 0, 0)], [node_in(ON_OFF, "Lock", "Holds the panel once it is closed."),
                                           node_out(ON_OFF, "Closed", "On while the door is sealed.")])
    outline = "of the closed outline of a panel that fills a door frame."
    make_panel_piece("door_panel_straight", "Door Panel Edge", f"A straight piece {outline}", [ORIGIN],
                     {"type": 30, "custom_door_type": 2, "flags": row_flags("xy")})
    make_panel_piece("door_panel_corner", "Door Panel Corner", f"A corner {outline}", [ORIGIN],
                     {"type": 30, "custom_door_type": 3})

    motor = 0x100
    part("multibody_door_hinge_a", "Door Hinge", "A powered hinge between a frame and its panel, or for a ramp. Its "
         "gray half turns.", type=7, category=MECHANICS, mass=3, value=60,
         tags="ramp,garage door", flags=PRIMARY | CAN_RENAME | motor,
         cells=span((0, 1, -1), (0, 1, 1)),
         nodes=[node_in(NUMBER, "Target", "From -1 to 1, a quarter turn each way. Above 0, a ramp on its left "
                        "rises and one on its right sinks. Mirrored from left to right, it turns the other way."),
                node_out(NUMBER, "Rotation", "In turns."), electric()],
         child_name="multibody_door_hinge_b", custom_door_type=5, constraint_type=0, constraint_axis=2,
         constraint_range_of_motion=0.5, max_motor_force=20, extra=[sounds(multibody=15)])
    make_panel_piece("multibody_door_hinge_b", "Door Hinge Leaf", f"The hinge's piece {outline}",
                     span((0, 0, -1), (0, 0, 1)), {"type": 7, "custom_door_type": 5, "flags": SECONDARY | HIDDEN})


def make():
    make_door("door", "Door", "A powered door.", (0, 1), 3, 7, 100)
    make_door("hatch", "Hatch", "A powered hatch.", (1, 0), 3, 3, 75)
    make_door("door_manual_sliding_small", "Sliding Hatch", "A hatch that slides to its side, opened by hand, though "
              "not from a seat.", (1, 0), 3, 3, 40, True)
    make_hinged_door("door_manual_small", "Hinged Hatch", "A hatch on a hinge, opened by hand, though not from a "
                     "seat: for a small cockpit, take the powered Hatch. Its leaf opens away from its light.", 50, [LOCK],
                     40)
    nodes = [node_in(ON_OFF, "Open", "Opens the door while it is on."),
             node_in(ON_OFF, "Magnet", "Attracts and holds another Docking Door whose Magnet is on, too."),
             node_out(ON_OFF, "Connected", "On while docked."), electric()]
    for type, label in ((ON_OFF, "On/Off"), (NUMBER, "Number"), (COMPOSITE, "Composite")):
        nodes += [node_in(type, f"Send {label}", "Goes to the partner."),
                  node_out(type, f"Received {label}", "Comes from the partner.")]
    make_hinged_door("door_dock_small", "Docking Door", "Docks to another one and joins the spaces behind them. Its light "
                     "must be outside, since the leaf opens away from it. People only fit through if it lies flat.", 29,
                     nodes, 300, magnet_offset=(0, 0, 0.5), magnet_force=10, tags="airlock,docking port")
    make_custom_door()
