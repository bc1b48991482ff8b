"""Handles, connectors, rails and the magnet. They couple on their +y side."""

from world.lib.definition import (COMPOSITE, DOWN, FLUID, MECHANICS, NUMBER, ON_OFF, ORIGIN, POWER,
                                  SPECIALIST_EQUIPMENT, UP, VIDEO, box, electric, node_in, node_out)
from world.lib.mechanics import CAN_RENAME, HAS_PHYSICS, part, sounds
from world.lib.mesh import DARK, METAL, Mesh, block

FIXED, BALL, HINGE, HOSE, CABLE, GRIPPER, RAIL, HARDPOINT, ORDINANCE = range(9)
LATCHING = 0x100000
FACE = (0, 0.5, 0)


def housing(cells):
    """Returns a painted box with a metal disc that shows on which side the part couples."""
    return Mesh().add_cells(cells, inset=0.005).add_cylinder((0, 0.12, 0), 1, 0.1, 0.014, METAL)


def lamp():
    return {"mesh_0": Mesh().add_cylinder((0, 0.125, 0), 1, 0.08, 0.01, METAL).glow()}


def make_connector(name, title, description, kind, cells, nodes, flags=0, magnet_offset=FACE, mesh=None, **rest):
    part(name, title, description, type=17, category=MECHANICS, mass=len(cells), value=20 * len(cells),
         flags=CAN_RENAME | flags, cells=cells, nodes=nodes, mesh=mesh or housing(cells), meshes=lamp(), connector_type=kind,
         magnet_force=0.5, magnet_offset=magnet_offset, extra=[sounds(connector=15)], **rest)


def make():
    magnet = node_in(ON_OFF, "Magnet", "Couples with another connector of this kind whose Magnet is on, too. It pulls from 1 m "
                     "away. Within 10 m of each other, both draw power until they have coupled.")
    magnet_power = electric("Power for the magnet. Without it, the connector lets go.")
    shared_power = electric("Shares power with the partner.")
    release = node_in(ON_OFF, "Release", "Uncouples for two seconds.")
    connected = node_out(ON_OFF, "Connected", "On while coupled.")
    signals = [node_in(ON_OFF, "Send On/Off", "Goes to the partner."),
               node_out(ON_OFF, "Received On/Off", "Comes from the partner.")]
    for type, label in ((NUMBER, "Number"), (COMPOSITE, "Composite"), (VIDEO, "Video")):
        signals += [node_in(type, f"Send {label}", "Goes to the partner."),
                    node_out(type, f"Received {label}", "Comes from the partner.")]
    shaft = node_in(POWER, "Power", "Passes to the partner.", side=DOWN)
    post, plate, bar = [ORIGIN, DOWN], box(3, 1, 3), box(1, 1, 5)

    make_connector("connector_large", "Large Connector",
                   "Couples rigidly, disc to disc, and passes signals, fluid and shaft power, but no electricity.",
                   FIXED, plate, [magnet, connected, *signals, shaft, magnet_power,
                    node_in(FLUID, "Fluid", "Passes to the partner.", (1, 0, 0), DOWN)], tags="coupling")
    # These swing, so their coupling point lies clear of the face.
    make_connector("connector_small", "Small Connector", "A ball hitch. A car and its trailer need one each, both with "
                   "electricity and with Magnet on. Let the balls point at each other: if both point up, the vehicles "
                   "tip over. They couple once they are less than 1 m apart. To uncouple, switch one "
                   "Magnet off. It passes nothing on.", BALL, post,
                   [magnet, connected, magnet_power], magnet_offset=UP, tags="tow bar,trailer,hitch,coupling",
                   mesh=housing(post).add_cylinder((0, 0.15, 0), 1, 0.03, 0.05, METAL)
                   .add_cylinder((0, 0.19, 0), 1, 0.05, 0.05, METAL))
    make_connector("connector_hinge", "Hinge Connector", "Couples with a hinge along its length. It passes nothing on.",
                   HINGE, box(1, 1, 3), [magnet, connected, magnet_power], magnet_offset=UP)
    make_connector("connector_water", "Fluid Connector", "Latches onto another one on contact and passes fluid.", HOSE,
                   post,
                   [release, connected, node_in(FLUID, "Fluid", "Passes to the partner.", DOWN, DOWN)], LATCHING, UP,
                   tags="refuel")
    make_connector("connector_electric", "Electric Connector", "Latches onto another one on contact and passes "
                   "electric power.", CABLE, post, [release, connected, shared_power], LATCHING, UP, tags="recharge,charger,plug,socket",
                   mesh=block(*post).add_discs([UP], 0.1, DARK))
    make_connector("connector_slider_gripper", "Gripper", "Latches onto a rail and slides along it. At the rail's "
                   "ends, it lets go.",
                   GRIPPER, box(3, 1, 1), [release, node_in(ON_OFF, "Brake", "Holds the gripper in place."), connected],
                   LATCHING, UP)
    make_connector("connector_slider_track", "Rail", "Grippers slide along a row of these.", RAIL, [ORIGIN], [],
                   LATCHING, ORIGIN, rows="z")
    make_connector("connector_hardpoint_a", "Hardpoint", "Holds and launches what is built on an Ordnance Mount, and "
                   "passes power and signals.", HARDPOINT, bar,
                   [release, node_in(ON_OFF, "Launch", "Releases the ordnance and switches on its mount's output Launched, "
                                     "which can ignite its motor."), connected,
                    node_out(NUMBER, "Ordnance Type", "As set on its mount: 1 utility, 2 fuel, 3 to 5 bombs, 6 "
                             "and 7 rockets, 8 to 10 missiles, 11 torpedo, 12 cannon."), *signals[4:], shared_power], LATCHING,
                   tags="bomb,missile,torpedo")
    make_connector("connector_hardpoint_b", "Ordnance Mount", "Place it on a Hardpoint's disc, and build a bomb, torpedo "
                   "or tank on it. It stores 300 kJ. Bombs need C4 to explode.", ORDINANCE,
                   bar, [release, node_out(ON_OFF, "Launched", "On once the hardpoint has launched it."), *signals[4:],
                         shared_power], LATCHING, tags="bomb,missile,torpedo",
                   mesh=block(*bar).add_discs([UP], 0.1, DARK))

    part("handle", "Handle", "People can hold on to it and pull.", type=22, category=MECHANICS, mass=1, value=5,
         tags="railing,handrail", watertight=False, rows="z", mesh=Mesh().add_box((-0.02, -0.125, -0.1), (0.02, 0.05, 0.1), METAL))
    part("magall", "Magnet", "Holds up to 3 t with its disc: vehicles, crates or the ground.", type=27,
         category=SPECIALIST_EQUIPMENT,
         mass=5, value=200, tags="crane,lift,grabber", flags=HAS_PHYSICS | CAN_RENAME, cells=post,
         mesh=block(DOWN).add_cylinder(ORIGIN, 1, 0.12, 0.25, (150, 35, 35)).add_discs([UP], 0.1, METAL), meshes=lamp(),
         magnet_offset=FACE,
         nodes=[node_in(ON_OFF, "Magnet", "Holds on while it is on."), node_out(ON_OFF, "Attached", "On while holding."),
                node_out(NUMBER, "Force", "The load. The magnet lets go above 200."), electric()],
         extra=[sounds(magall=15)])
