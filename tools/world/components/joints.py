"""Pivots, pistons, sliders and winches. Each is a primary half and a secondary half in another body."""

from world.components.plants import coupling, couplings
from world.lib.definition import (BACK, DOWN, FLUID, FRONT, LEFT, MECHANICS, NUMBER, ON_OFF, ORIGIN, POWER, RIGHT,
                                  SPECIALIST_EQUIPMENT, UP, box, electric, node_in, node_out, span)
from world.lib.mechanics import CAN_RENAME, HIDDEN, PRIMARY, SECONDARY, part, sounds
from world.lib.mesh import DARK, METAL, Mesh, block

HINGE, SLIDER = 0, 1
MOTOR, VELOCITY, PUSH_PULL, PUMPJACK, SPRING = 0x100, 0x200, 0x1000, 0x4000, 0x10000
BASE = [ORIGIN, DOWN]


def make_joint(name, title, description, flags, nodes, cells=BASE, child_cells=(ORIGIN,), child_nodes=(), child=UP,
               shared={}, links=(), head=None, **settings):
    """Writes NAME_a and NAME_b. The joint point lies halfway between them unless `settings` moves it."""
    point = tuple(0.125 * offset for offset in child)
    settings = {"constraint_pos_parent": point, "constraint_pos_child": tuple(-p for p in point)} | settings
    part(f"{name}_a", title, description, type=7, category=MECHANICS, mass=len(cells) + 1, value=40 * len(cells),
         flags=PRIMARY | CAN_RENAME | flags, cells=cells, nodes=nodes, child_name=f"{name}_b",
         voxel_location_child=child, extra=[sounds(multibody=20), *links], **shared, **settings)
    part(f"{name}_b", f"{title} Head", description, type=7, category=MECHANICS, mass=len(child_cells), value=0,
         flags=SECONDARY | HIDDEN, cells=child_cells, nodes=child_nodes,
         mesh=head or Mesh().add_cells(child_cells, METAL, 0.01), **shared)


def make():
    base_ports = [node_in(POWER, "Power", "Passes through the joint.", DOWN, DOWN),
                  node_in(FLUID, "Fluid", "Passes through the joint.", DOWN, RIGHT)]
    head_ports = [node_out(POWER, "Power", "Passes through the joint.", side=UP),
                  node_out(FLUID, "Fluid", "Passes through the joint.", side=RIGHT)]
    turns = node_out(NUMBER, "Rotation", "The angle in turns.")
    meters = node_out(NUMBER, "Position", "Meters from the middle.")
    angle = node_in(NUMBER, "Target", "From -1 to 1, a quarter turn each way. Above 0, it turns to the left, and "
                    "its mirror image to the right. For a seat's keys, put a Function block with 0-x between.")
    tilt = node_in(NUMBER, "Target", "From -1 to 1, a quarter turn each way. Above 0, it tilts to its right, and one "
                   "mirrored from left to right to its left.")
    target = node_in(NUMBER, "Target", "From -1, retracted, to 1, extended.")
    spin = node_in(NUMBER, "Speed", "At 1, a quarter turn per second to the left, for 9 kW. At -1, to the right. "
                   "Its mirror image turns the other way. Gear 1:1 is four times as fast. For a seat's keys, put a "
                   "Function block with 0-x between.")
    speed = node_in(NUMBER, "Speed", "At 1, a meter per second to its back. At -1, to its front. Gear 1:1 is four "
                    "times as fast.")

    def make_pivot(name, title, description, flags, nodes, **settings):
        make_joint(name, title, description, flags, nodes + base_ports, child_nodes=head_ports, constraint_type=HINGE,
                   constraint_axis=1, **settings)

    make_pivot("multibody_pivot", "Pivot", "Its top turns freely, unless its brake holds it.", 0,
               [node_in(ON_OFF, "Brake", "Holds the pivot.")], max_motor_force=100)
    make_pivot("multibody_robotic_pivot_01", "Robotic Pivot", "Turns its top to an angle, up to a quarter turn each "
               "way.", MOTOR, [angle, turns, electric()], constraint_range_of_motion=0.5, max_motor_force=20,
               mesh=block(*BASE).add_discs([LEFT, RIGHT, FRONT, BACK], 0.06, METAL))
    make_pivot("multibody_velocity_pivot", "Velocity Pivot", "Turns its top on and on, at any speed.", MOTOR | VELOCITY,
               [spin, turns, electric()], max_motor_force=20, max_motor_speed=1, tags="crane,turntable",
               mesh=block(*BASE).add_discs([LEFT, RIGHT, FRONT, BACK], 0.09, DARK))
    # Two lugs of the base hold the head's tongue on a pin.
    fork = Mesh().add_cells(BASE, inset=0.005).add_cylinder((0, 0.25, 0), 2, 0.03, 0.22, DARK)
    for side in (-0.08, 0.08):
        fork.add_box((-0.05, 0.1, side - 0.02), (0.05, 0.3, side + 0.02), METAL)
    tongue = Mesh().add_cells([ORIGIN], METAL, 0.01).add_box((-0.05, -0.3, -0.05), (0.05, -0.1, 0.05), METAL)
    make_joint("multibody_robotic_hinge_01", "Robotic Hinge", "Tilts its top to an angle, up to a quarter turn each "
               "way.", MOTOR, [tilt, turns, electric()], child=(0, 2, 0), passable_cells=[UP], constraint_type=HINGE,
               constraint_axis=2, constraint_range_of_motion=0.5, max_motor_force=20, mesh=fork, head=tongue)

    # Both rings seal against the plane between them, so their openings face each other.
    ring = [cell for cell in span((0, 0, 0), (4, 0, 4)) if 0 in (cell[0], cell[2]) or 4 in (cell[0], cell[2])]
    hole = {"door_normal": UP, "door_side": (1, 0, 0), "door_up": (0, 0, 1), "door_side_dist": 2, "door_up_dist": 2,
            "door_base_pos": (1, 0, 1)}
    make_joint("multibody_turret_small", "Turret Ring", "A Velocity Pivot that is watertight and that people can pass "
               "through. For a gun turret, put a gun and its drum on it. Link a seat's Trigger to the gun, and its Axis 1 to "
               "the ring through a Function block with 0-x.", MOTOR | VELOCITY, [spin, turns, electric()], cells=ring,
               child_cells=ring, shared=hole,
               constraint_type=HINGE, constraint_axis=1, constraint_pos_parent=(0.5, 0.125, 0.5),
               constraint_pos_child=(0.5, -0.125, 0.5), max_motor_force=60, max_motor_speed=1)

    # The head starts at the middle of its travel, clear of the base. The rod has two sections, one of which moves with the
    # head. They still overlap when it is extended. When it is retracted, their ends are inside the blocks above and below.
    def make_rod():
        return block(*BASE).add_cylinder((0, 0.25, 0), 1, 0.06, 0.5, METAL)

    stroke = {"child": (0, 3, 0), "passable_cells": span(UP, (0, 2, 0)), "constraint_type": SLIDER,
              "constraint_axis": 1, "constraint_range_of_motion": 1,
              "mesh": make_rod(),
              "head": Mesh().add_cells([ORIGIN], METAL, 0.01).add_cylinder((0, -0.4, 0), 1, 0.05, 0.8, METAL)}
    make_joint("multibody_piston", "Piston", "Extends by up to 1 m, to a position.", MOTOR,
               [target, meters, electric()], max_motor_force=5000, max_motor_speed=2, tags="hydraulic", **stroke)
    make_joint("multibody_piston_switched", "Switched Piston",
               "Extends by up to 1 m, and stops where both inputs are off.", MOTOR | PUSH_PULL,
               [node_in(ON_OFF, "Pull", "Retracts it."), node_in(ON_OFF, "Push", "Extends it."), meters, electric()],
               max_motor_force=5000, max_motor_speed=2, tags="hydraulic",
               **stroke | {"mesh": make_rod().add_cylinder((0, 0.16, 0), 1, 0.09, 0.07, DARK)})
    spring = make_rod()
    for height in (0.15, 0.21, 0.27, 0.33, 0.39, 0.45):
        spring.add_cylinder((0, height, 0), 1, 0.1, 0.025, DARK)
    make_joint("multibody_suspension", "Suspension", "A spring that pushes its two halves apart. A load of 1 t presses "
               "it in by 10 cm.", SPRING, [], tags="spring,shock absorber,strut", **stroke | {"mesh": spring})
    make_joint("oil_rig_pumpjack", "Pumpjack", "Pumps crude oil from the Well Head below it while something moves "
               "its head up and down. For example, put a Piston's head against it, and join the two heads with the Merge "
               "tool. The refinery on the map buys the oil.",
               PUMPJACK, [node_out(FLUID, "Oil", "Lets the oil out.", DOWN, RIGHT)], tags="oil rig",
               links=couplings(coupling("oil_rig", DOWN, DOWN, "pumpjack", 1)), pump_pressure=20, **stroke)

    make_joint("linear_matic", "Linear Track", "Moves its head along a row of track extensions.", MOTOR | VELOCITY,
               [speed, meters, electric()], constraint_type=SLIDER, constraint_axis=2, constraint_range_of_motion=0.25,
               mesh=block(*BASE).add_box((-0.05, 0.11, -0.125), (0.05, 0.124, 0.125), METAL), extender_name="linear_module", max_motor_force=5000, max_motor_speed=4, tags="elevator,lift,forklift")
    part("float_block", "Float", "A light block of sealed foam for rafts, fenders and wings. In water, it carries a mass "
         "of 1. Where a raft's side is higher than 0.75 m, swimmers need a Ladder.", type=3, category=MECHANICS,
         tags="buoyancy,pontoon,life raft", mass=0.5, value=6, rows="xyz", mesh=False)
    part("linear_module", "Track Extension", "Lengthens a Linear Track by 25 cm.", type=9, category=MECHANICS, mass=1,
         value=10, rows="z", mesh=block().add_box((-0.05, 0.11, -0.125), (0.05, 0.124, 0.125), METAL))

    # The cable leaves the winch along z.
    fluid = node_in(FLUID, "Fluid", "Passes along the cable.", side=UP)
    part("winch_a", "Winch", "Raises and lowers its hook, on which you can build, on 20 m of cable. To "
         "rescue people alone, build a Passenger Seat and a Saddle Seat on the hook. The hotkeys of the Saddle Seat can work "
         "the winch while the helicopter hovers by itself.", type=20,
         category=SPECIALIST_EQUIPMENT,
         mass=10, value=150, flags=PRIMARY | CAN_RENAME, cells=box(3, 1, 1), passable_cells=[(0, 0, 1)], mesh=block(*box(3, 1, 1)).add_discs([FRONT], 0.06, DARK),
         tags="crane,lift,hook,rescue,helicopter", child_name="winch_b", voxel_location_child=(0, 0, 2),
         constraint_pos_parent=(0, 0, 0.125), constraint_pos_child=(0, 0, -0.125), cable_length=20,
         nodes=[node_in(ON_OFF, "Retract", "Shortens the cable."), node_in(ON_OFF, "Extend", "Lengthens the cable."),
                node_out(NUMBER, "Length", "Meters of cable."), fluid, electric()], extra=[sounds(winch=30)])
    part("winch_b", "Winch Hook", "The end of a winch's cable.", type=20, category=SPECIALIST_EQUIPMENT, mass=10, value=0,
         flags=SECONDARY | HIDDEN, nodes=[fluid])
