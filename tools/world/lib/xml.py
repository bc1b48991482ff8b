"""Builds XML as strings."""

from xml.sax.saxutils import quoteattr

DECLARATION = '<?xml version="1.0" encoding="UTF-8"?>\n'


def element(name, attributes, children=()):
    """Returns an element. Attributes that are 0 or False are omitted; pass "0" or "false" where the default differs."""
    text = f"<{name}" + "".join(f" {key}={quoteattr('true' if value is True else str(value))}"
                                for key, value in attributes.items() if value != 0)
    if not children:
        return text + "/>"
    return text + ">" + "".join(f"\n{child}" for child in children).replace("\n", "\n    ") + f"\n</{name}>"


# Settings of component definitions whose axes have a default other than 0, which an omitted attribute would leave.
VECTOR_DEFAULTS = {
    "door_normal": (0, 0, 1), "door_side": (1, 0, 0), "door_up": (0, 1, 0), "particle_direction": (0, 1, 0),
    "particle_bounds": (0.2, 0.2, 0.2), "weapon_breech_normal": (0, 0, -1), "weapon_cart_position": (0.4, 0, 0),
    "weapon_cart_velocity": (4, 0, 0), "seat_front": (0, 0, 1), "seat_up": (0, 1, 0), "light_forward": (0, 1, 0),
    "connector_axis": (0, 1, 0), "connector_up": (1, 0, 0), "ladder_offset": (0, 2, 0), "ladder_direction": (0, 0, 1)}


def vector(name, v):
    defaults = VECTOR_DEFAULTS.get(name, (0, 0, 0))
    return element(name, {axis: value if value != 0 or default == 0 else "0"
                          for axis, value, default in zip("xyz", v, defaults)})
