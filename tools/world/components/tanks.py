"""Fluid tanks."""

import itertools

from world.lib.definition import (FLUID, FLUID_PORT, INVISIBLE, NUMBER, SIDES, closed, node_in, node_out, solid,
                                  write_definition)
from world.lib.mechanics import CAN_RENAME
from world.lib.mesh import METAL, PAINT, Mesh


def make():
    cells = list(itertools.product((0, 1), repeat=3))
    mesh = Mesh()
    mesh.add_box((-0.115, -0.115, -0.115), (0.365, 0.365, 0.365), PAINT)
    for x, z in itertools.product((-0.125, 0.325), repeat=2):
        mesh.add_box((x, -0.125, z), (x + 0.05, 0.375, z + 0.05), METAL)
    mesh.write("meshes/component_fluid_tank_small.mesh")
    top, up, bottom, down = (0, 1, 0), SIDES[2], (1, 0, 1), SIDES[3]
    write_definition("fluid_tank_small", "Small Fluid Tank", "Holds 125 liters of fresh water, or of another fluid that "
                     "you choose in its properties. Diesel and jet fuel that mix turn into crude oil. A new tank is "
                     "full: to pump another fluid into it, set its Fluid Level to 0.",
                     {"category": 9, "type": 24, "flags": CAN_RENAME, "mass": 8, "value": 40,
                      "tags": "fuel,diesel,water,gas tank", "water_component_type": 8,
                      "mesh_data_name": "meshes/component_fluid_tank_small.mesh"},
                     [solid(cell) for cell in cells],
                     closed(cells, {(top, up): FLUID_PORT, (bottom, down): FLUID_PORT}, INVISIBLE),
                     [node_in(FLUID, "Fluid", "Fills and empties the tank.", top, up),
                      node_in(FLUID, "Fluid", "Fills and empties the tank.", bottom, down),
                      node_out(NUMBER, "Amount", "The contents, in liters.", top, SIDES[1])],
                     buoyancy=closed(cells))
