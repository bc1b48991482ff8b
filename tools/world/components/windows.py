"""Panes to look through."""

from world.lib.definition import WINDOWS, component
from world.lib.mesh import Mesh

TINT = (150, 180, 190)


def make_pane():
    """Returns both faces of a pane without its edges, which would show between two panes."""
    pane = Mesh()
    corners = [(-0.125, -0.125), (0.125, -0.125), (0.125, 0.125), (-0.125, 0.125)]
    for z, outline in ((0.01, corners), (-0.01, corners[::-1])):
        pane.add_polygon([(x, y, z) for x, y in outline], TINT)
    return pane.glaze()


def make():
    component("window", "Window", "A pane to look through, which keeps water out. Panes next to each other join without "
              "a seam: drag to place a whole row.", type=9, category=WINDOWS, mass=1, value=4, rows="xy", tags="glass,windshield,windscreen,porthole,canopy",
              mesh=make_pane())
