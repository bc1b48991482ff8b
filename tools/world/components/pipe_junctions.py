"""Pipes that turn or branch."""

from world.components.pipes import PIPE_CONTENTS, PIPE_TAGS
from world.lib.definition import (BACK, FRONT, LEFT, ORIGIN, PORT, RIGHT, SIDES, UP, closed, row_flags, solid, surface,
                                  write_definition)
from world.lib.mesh import PAINT, Mesh


def make_pipe(name, title, way, sides, flags=0):
    mesh = Mesh()
    for side in sides:
        # The ports close the outer ends. Caps in the same plane would flicker.
        mesh.add_cylinder([0.0625 * s for s in side], SIDES.index(side) // 2, 0.07, 0.125, PAINT,
                          caps=(sum(side) > 0, sum(side) < 0))
    mesh.write(f"meshes/component_{name}.mesh")
    write_definition(name, title, f"{PIPE_CONTENTS} {way}.",
                     {"category": 2, "type": 6, "mass": 1, "value": 2, "tags": PIPE_TAGS, "flags": flags,
                      "mesh_data_name": f"meshes/component_{name}.mesh"},
                     [solid(ORIGIN)], [surface(ORIGIN, PORT, SIDES.index(side)) for side in sides],
                     buoyancy=closed([ORIGIN]))


def make():
    make_pipe("trans_angle", "Pipe Elbow", "around a corner", [BACK, UP])
    make_pipe("trans_t", "Pipe T-Piece", "between its three ends", [LEFT, RIGHT, BACK], row_flags("x"))
    make_pipe("trans_cross", "Pipe Cross", "between its four ends", [LEFT, RIGHT, BACK, FRONT], row_flags("xz"))
    make_pipe("trans_omni", "Pipe Junction", "between all six sides", SIDES, row_flags("xyz"))
