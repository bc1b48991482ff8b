"""Rope hooks: anchors for ropes, hoses and cables, and the winches that wind them."""

from world.lib.definition import (AUDIO, BACK, COMPOSITE, DOWN, ELECTRIC, ELECTRICS, FLUID, FLUIDS, MECHANICS, NUMBER,
                                  ON_OFF, ROPE, UP, VIDEO, box, component, node_in, node_out)
from world.lib.mechanics import CAN_RENAME, sounds
from world.lib.mesh import DARK, METAL, PAINT, Mesh, block

ROPE_HOOK = 48
ROPE_KIND, HOSE_KIND, CABLE_KIND, WINCH_KIND = range(4)


def signals(sent, received):
    """Returns a node pair for each signal type. The two voxels must differ, since links address nodes by voxel."""
    nodes = []
    for type, name in ((ON_OFF, "On/Off"), (COMPOSITE, "Composite"), (VIDEO, "Video"), (AUDIO, "Audio")):
        nodes += [node_in(type, f"Send {name}", "Sent to the other end of the cable.", sent),
                  node_out(type, f"Received {name}", "Comes from the other end of the cable.", received)]
    return nodes


def cleat(*cells):
    """Returns a part's body with a bar on top, which a line is tied to."""
    return block(*cells).add_discs([UP], 0.09, DARK).add_box((-0.1, 0.12, -0.02), (0.1, 0.15, 0.02), METAL)


def drum(length):
    """Returns a winch: a frame with a drum that grows with its rope."""
    mesh = Mesh().add_box((-0.12, -0.12, -0.12), (0.37, -0.08, 0.37), PAINT)
    for x in (-0.12, 0.33):
        mesh.add_box((x, -0.08, -0.12), (x + 0.04, 0.12, 0.37), PAINT)
    return mesh.add_cylinder((0.125, 0.02, 0.125), 0, 0.06 + length * 0.0002, 0.4, DARK)


def take_from_locker(part):
    """Says which part holds the line that players need."""
    return f" Also add the part {part}, a locker that holds one."


def make():
    rope = node_in(ROPE, "Anchor", "Link to a winch or an anchor of the same kind to spawn the vehicle with a line "
                   "between them.")
    power = node_in(ELECTRIC, "Electric", "Shares power with the other end of a cable.")
    snap = sounds(snap=60)
    component("rope_hook", "Rope Anchor", "A fastening point for ropes." + take_from_locker("Rope"), type=ROPE_HOOK,
              category=MECHANICS, mass=1,
              value=10, tags="tow hook,mooring,cleat,bollard", mesh=cleat(), nodes=[rope], logic_gate_subtype=ROPE_KIND, cable_length=0, extra=[snap])
    component("rope_hook_fluid", "Hose Anchor",
              "Passes fluid through a hose to another anchor, and uphill only with a pump." + take_from_locker("Hose"), type=ROPE_HOOK,
              category=FLUIDS, mass=1, value=20, mesh=cleat(), tags="refuel,pipe", logic_gate_subtype=HOSE_KIND, cable_length=0,
              flags=CAN_RENAME,
              nodes=[rope, node_in(FLUID, "Fluid", "Exchanges fluid with the other end of a hose.", side=DOWN)],
              extra=[snap])
    component("rope_hook_composite", "Cable Anchor", "Passes power and signals through a cable to another anchor." + take_from_locker("Cable"),
              type=ROPE_HOOK, category=ELECTRICS, mass=2, value=30, tags="recharge", cells=box(1, 1, 2), mesh=cleat(*box(1, 1, 2)),
              logic_gate_subtype=CABLE_KIND, cable_length=0, extra=[snap],
              nodes=[rope, power, *signals((0, 0, 0), (0, 0, 1))])
    line = node_in(ROPE, "Anchor", "Link to an anchor or a winch to spawn the vehicle with a line between them.")
    for name, title, length, mass, value in (("rope_hook_winch", "Rope Winch", 50, 10, 120),
                                             ("rope_hook_winch_large", "Large Rope Winch", 200, 40, 400)):
        component(name, title, f"Winds up to {length} m of rope, hose or cable. To lift people, use a Winch." + take_from_locker("Rope"), type=ROPE_HOOK, category=MECHANICS,
                  mass=mass, value=value, tags="tow", cells=box(2, 1, 2), mesh=drum(length), logic_gate_subtype=WINCH_KIND,
                  cable_length=length, flags=CAN_RENAME, extra=[sounds(winch=40, snap=60)],
                  nodes=[line, power, node_in(ON_OFF, "Down", "Pays the line out."),
                         node_in(ON_OFF, "Up", "Hauls the line in.", (1, 0, 0)),
                         node_out(NUMBER, "Length", "The length of the line in meters."),
                         node_in(FLUID, "Fluid", "Exchanges fluid with the other end of a hose.", side=BACK),
                         *signals((0, 0, 1), (1, 0, 1))])
