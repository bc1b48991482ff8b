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


def vector(name, v):
    return element(name, dict(zip("xyz", v)))
