"""Pipes, which carry fluid or torque between components."""

from world.lib.definition import PORT, closed, row_flags, solid, surface, write_definition
from world.lib.mesh import PAINT, Mesh

# With the labels of the ports that pipes join, which players search for.
PIPE_CONTENTS = "Carries any fluid, such as water, steam, fuel, oil, air, coolant or exhaust, or the turning of a shaft,"
PIPE_TAGS = "drive shaft,driveshaft,axle,tube,power"


def make():
    mesh = Mesh()
    mesh.add_tube(0.07, 0.25, PAINT)
    mesh.write("meshes/component_pipe_straight.mesh")
    write_definition("trans_straight", "Pipe", f"{PIPE_CONTENTS} straight on.",
                     {"category": 2, "type": 6, "mass": 1, "value": 2, "tags": PIPE_TAGS, "flags": row_flags("z"),
                      "mesh_data_name": "meshes/component_pipe_straight.mesh"},
                     [solid((0, 0, 0))], [surface((0, 0, 0), PORT, 4), surface((0, 0, 0), PORT, 5)],
                     buoyancy=closed([(0, 0, 0)]))  # a pipe or shaft through a wall leaves no hole
