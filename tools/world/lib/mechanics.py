"""Helpers for the propulsion and mechanical components."""

import collections

from world.lib.definition import FLUID, POWER, component
from world.lib.xml import element

# Bits of a definition's "flags".
HAS_PHYSICS, PRIMARY, SECONDARY, COLLISION_BOX, CAN_RENAME, HIDDEN = 1, 0x40, 0x80, 0x400, 0x2000, 0x20000000


def sounds(**ranges):
    """Returns the sound entries of a definition, from their names and audible ranges in meters."""
    return element("sfx_datas", {}, [
        element("sfx_data", {"sfx_name": name, "sfx_range_outer": distance},
                [element("sfx_layers", {}, [element("sfx_layer", {"sfx_loop_blend_duration": 10})])])
        for name, distance in ranges.items()])


def spread(nodes, cells):
    """Gives the nodes of each type successive cells, since a link names its node by voxel and type.

    The origin comes first. Power and fluid nodes stay where they are.
    """
    cells = sorted(cells, key=lambda cell: (sum(map(abs, cell)), cell))
    used = collections.Counter()
    placed = []
    for node in nodes:
        if node.type not in (POWER, FLUID):
            node = node._replace(voxel=cells[used[node.type]])
            used[node.type] += 1
        placed.append(node)
    return placed


def part(name, title, description, *, cells=((0, 0, 0),), nodes=(), **arguments):
    """Like component(), but places the logic and electric nodes with spread()."""
    component(name, title, description, cells=cells, nodes=spread(nodes, cells), **arguments)
