#!/usr/bin/env python3
"""Fails if a file includes a header of a higher layer. docs/architecture.md describes the layers."""
import re
import sys
from pathlib import Path

# From the bottom up. A file belongs to the layer with the longest prefix of its path.
LAYERS = [
    "host/",
    "engine/allocator/ engine/utilities/ engine/threads/ engine/math/ engine/fileio/",
    "engine/messages/ engine/assets/ engine/core/",
    "engine/",
    "engine/core/app/ engine/core/devtools/",
    "game/core/descriptions/ game/assets/ game/graphics/ game/audio/",
    # Blocks have named events, and towers, mobs and cores ask for their items, so both are part of the simulation.
    "game/core/ game/core/missions/eventssystem. game/core/progress/itemsystem.",
    "game/core/missions/ game/core/progress/",
    "game/ui/ game/camera/ game/utilities/",
    "game/gameplaymode/ game/networking/",
    "game/",
    "tools/ tests/ bench/",
]

# The upward includes that are allowed: the file, the prefixes that it may include, and the reason.
EXCEPTIONS = [
    ("engine/core/kzgameobject3d.cpp", "engine/graphics/ engine/audio/",
     "A positioned object answers for its model's bones and plays effects and sounds at them."),
    ("engine/core/auras/kzaura.cpp", "engine/graphics/",
     "An aura shows particle effects on its target."),
    ("engine/core/kzglobalsettings.cpp", "engine/graphics/kzenginesettings.h",
     "The root of the settings checks the class of the engine settings."),
    ("engine/messages/kzmessagetarget.cpp", "engine/networking/kznetworkobject.h",
     "Every message target can read a snapshot into its network object."),
    ("engine/utilities/debug/kzlog.cpp", "engine/messages/kzmessagetypes.",
     "loglevels.xml sets a level for each message type by its name."),
]


def layer_of(path):
    matches = [(len(prefix), level) for level, prefixes in enumerate(LAYERS) for prefix in prefixes.split()
               if path.startswith(prefix)]
    return max(matches)[1] if matches else 0


def is_allowed(path, header):
    return layer_of(header) <= layer_of(path) or any(
        path == file and header.startswith(tuple(prefixes.split())) for file, prefixes, _ in EXCEPTIONS)


def main():
    root = Path(__file__).resolve().parent.parent
    faults = []
    for top in ("host", "engine", "game"):
        for file in sorted((root / top).rglob("*")):
            if file.suffix not in (".h", ".cpp", ".inc"):
                continue
            path = file.relative_to(root).as_posix()
            for number, line in enumerate(file.read_text().splitlines(), 1):
                include = re.match(r'#include "(.*)"', line)
                if include and not is_allowed(path, include[1]):
                    faults.append(f"{path}:{number}: includes {include[1]}, which is on a higher layer")
    print("\n".join(faults) or "All includes point downwards.")
    return 1 if faults else 0


if __name__ == "__main__":
    sys.exit(main())
