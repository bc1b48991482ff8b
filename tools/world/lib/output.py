"""Collects the generated files; tools/make_world.py writes or checks them afterwards."""

files = {}  # path relative to rom/ -> bytes


def write(path, data):
    """Adds a file, given as bytes or as a string. Two different files with one path are an error."""
    data = data.encode() if isinstance(data, str) else bytes(data)
    if files.setdefault(path, data) != data:
        raise ValueError(f"rom/{path} is generated twice with different contents")
