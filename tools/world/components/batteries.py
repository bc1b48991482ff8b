"""Batteries."""

from world.lib.power_budget import BATTERY_KG, BATTERY_KJ
from world.lib.definition import ELECTRIC, INVISIBLE, NUMBER, closed, node_out, solid, write_definition
from world.lib.mechanics import CAN_RENAME
from world.lib.mesh import METAL, PAINT, Mesh


def describe_charge(capacity):
    return (f"Stores {capacity:,} kJ of electric charge: 1 kW for {capacity // 60} minutes. Motors weaken as it empties, so "
            "aircraft come down with 20 to 50% left. It is full again when the vehicle returns to a workbench.")


def make():
    mesh = Mesh()
    mesh.add_box((-0.125, -0.125, -0.125), (0.125, 0.0625, 0.125), PAINT)
    for x in (-0.0625, 0.0625):
        mesh.add_box((x - 0.02, 0.0625, -0.02), (x + 0.02, 0.125, 0.02), METAL)
    mesh.write("meshes/component_battery_small.mesh")
    cell = (0, 0, 0)
    write_definition("battery_small", "Small Battery", describe_charge(BATTERY_KJ["battery_small"]),
                     {"category": 10, "type": 31, "flags": CAN_RENAME, "mass": BATTERY_KG["battery_small"], "value": 50,
                      "electric_type": 2, "tags": "power,accumulator",
                      "electric_charge_capacity": BATTERY_KJ["battery_small"], "mesh_data_name": "meshes/component_battery_small.mesh"},
                     [solid(cell)], closed([cell], shape=INVISIBLE),
                     [node_out(ELECTRIC, "Electric", "Charges and discharges here."),
                      node_out(NUMBER, "Charge", "How full it is, from 0 to 1.")],
                     buoyancy=closed([cell]))
