"""Wheels, track wheels and the friction block. A wheel's axle is its y axis, and its z axis points up."""

from world.lib.definition import DOWN, FRONT, MECHANICS, NUMBER, ON_OFF, ORIGIN, POWER, PROPULSION, node_in, span
from world.lib.mechanics import CAN_RENAME, HAS_PHYSICS, part, sounds
from world.lib.mesh import DARK, METAL, PAINT, Mesh, block

RIGID_MOUNT = 0x800000
HUB = (0, 0.375, 0)
TRACK_LINK = 0.3


def tire(radius, sides=16):
    return Mesh().add_cylinder(ORIGIN, 1, radius, 0.3, DARK, sides).add_cylinder(ORIGIN, 1, radius / 2, 0.32, METAL, 6)


def make_wheel(name, title, description, type, radius, flags=0, tags="tire,tyre,car,truck,landing gear,undercarriage,handbrake,parking brake", **arguments):
    mount = block(ORIGIN, FRONT)
    if not name.endswith("_sus"): # Those with suspension show their wishbones instead.
        mount.add_cylinder((0, 0.25, 0), 1, 0.05, 0.25, METAL)
    part(name, title, description, type=type, category=PROPULSION, mass=round(radius * 16), value=round(radius * 200),
         flags=HAS_PHYSICS | CAN_RENAME | flags, cells=[ORIGIN, FRONT], passable_cells=span((-1, 1, -1), (1, 2, 1)),
         wheel_radius=radius, constraint_axis=1, constraint_pos_parent=HUB,
         nodes=[node_in(ON_OFF, "Brake", "Locks the wheel. Parked cars roll away without it: link the seat's Occupied "
                                         "through a NOT block. Short cars on Simple Wheels turn over their nose when "
                                         "they brake: link only the rear wheels."), node_in(NUMBER, "Variable Brake", "From 0 to 1, "
                                         "which locks the wheel. It doesn't brake below 0. For a seat's reverse key, put a "
                                         "Function block with 0-x between."),
                node_in(NUMBER, "Steering", "Radians, from -1 to 1. Above 0, a front wheel steers to the right. It only works while "
                        "the wheel's mount stands upright. With the seat's full angle, a car on Simple Wheels can roll over "
                        "at 40 km/h: put a Function block with x*0.2 between."),
                node_in(POWER, "Power", "The drive shaft. A positive speed drives the way that a new seat faces, or to the "
                        "left of it if the axle lies along the vehicle.", side=DOWN)],
         extra=[sounds(wheel=40)], tags=tags, mesh=mount, **arguments)


def make_advanced_wheel(name, title, radius, has_suspension):
    stem = f"meshes/component_{name}"
    for suffix, sides in (("l", 12), ("m", 16), ("h", 24)):
        tire(radius, sides).write(f"{stem}_{suffix}.mesh")
    if has_suspension:
        Mesh().add_box((-0.12, 0.1, -0.12), (0.12, 0.13, 0.37), METAL).write(f"{stem}_plate.mesh")
        Mesh().add_box((-0.08, 0, -0.015), (0.08, 0.4, 0.015), METAL).write(f"{stem}_wishbone.mesh")
        Mesh().add_cylinder((0, 0.1, 0), 1, 0.04, 0.2, METAL).write(f"{stem}_sus_base.mesh")
        Mesh().add_cylinder((0, -0.12, 0), 1, 0.03, 0.24, DARK).write(f"{stem}_sus_spring.mesh")
    make_wheel(name, title, f"A wheel of {2 * radius:g} m "
               f"{'with suspension' if has_suspension else 'on a rigid mount'}.", 41, radius,
               0 if has_suspension else RIGID_MOUNT, mesh_0_name=stem, revision=1, wheel_wishbone_length=0.57,
               wheel_suspension_height=0.45, wheel_wishbone_offset=0.2)


def make():
    # It stands on a sphere of 0.65 times its radius.
    make_wheel("wheel_medium", "Simple Wheel", "A wheel of 0.65 m without suspension. Blocks lower than its axle touch "
               "the ground. A car on such wheels can roll over in turns above 40 km/h, or if they steer by more than 0.2. A "
               "light plane takes off after 100 m on four of them: two behind the center of mass, and two near the nose, one block lower and with "
               "a Grip of 20%. Other wheels need twice the way.", 4, 0.5, meshes={"mesh_0": tire(0.325)})
    make_advanced_wheel("wheel_advanced_3", "Small Wheel", 0.375, False)
    make_advanced_wheel("wheel_advanced_3_sus", "Wheel with Suspension", 0.5, True)
    make_advanced_wheel("wheel_advanced_5_sus", "Large Wheel with Suspension", 0.625, True)

    link = Mesh().add_box((-TRACK_LINK / 2, -0.17, -0.025), (TRACK_LINK / 2, 0.17, 0.025), DARK)
    link.write("meshes/component_tank_track.mesh")
    make_wheel("wheel_tank_drive_1", "Track Wheel",
               "A track wraps around all track wheels in one plane. It grips well, but takes much power.", 41, 0.375, RIGID_MOUNT,
               meshes={"mesh_0": tire(0.33)}, tags="tank track,tread,caterpillar", wheel_type=1, revision=1,
               wheel_wishbone_length=TRACK_LINK)
    part("friction_block", "Friction Pad", "Grips whatever its top face touches, such as the ground.", type=55,
         category=MECHANICS, mass=1, value=10, tags="brake", flags=CAN_RENAME, rows="xz",
         mesh=Mesh().add_box((-0.12, -0.12, -0.12), (0.12, 0.06, 0.12), PAINT)
         .add_box((-0.12, 0.06, -0.12), (0.12, 0.124, 0.12), DARK))
