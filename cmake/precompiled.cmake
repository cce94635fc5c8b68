# The headers that are precompiled. Parsing them is most of the work of compiling a source. A header belongs here if
# about half of a target's sources include it, because a change to it rebuilds them all. Sources still include what they
# use; configure with -DCMAKE_DISABLE_PRECOMPILE_HEADERS=ON to check that.

# The result suits only the compiler that made it. With the compiler's version in the text, an update builds it again.
# scripts/prepare.sh compares the version, too. CMake's own text would mark the headers as system headers, which hides
# their warnings.
execute_process(COMMAND ${CMAKE_CXX_COMPILER} --version OUTPUT_VARIABLE compiler)
string(REGEX REPLACE "\n.*" "" compiler "${compiler}")
set(HOUSE_COMPILER ${compiler} CACHE INTERNAL "")
set(CMAKE_PCH_PROLOGUE "// ${compiler}")

set(house_standard_headers <algorithm> <array> <atomic> <bit> <chrono> <cmath> <cstring> <deque> <functional> <map>
    <memory> <mutex> <optional> <semaphore> <set> <span> <string> <tuple> <unordered_map> <unordered_set> <variant>
    <vector>)

# The angle brackets keep the checkout's path out of the result, so that ccache can share it between checkouts.
set(house_engine_headers
    <engine/assets/kzasset.h>
    <engine/assets/kzassetloader.h>
    <engine/core/kzmanager.h>
    <engine/fileio/kzfilename.h>
    <engine/fileio/kzrecord.h>
    <engine/fileio/kzstream.h>
    <engine/math/kzvector.h>
    <engine/utilities/debug/kzlog.h>
    <engine/utilities/kzcriticalsection.h>)

set(house_game_headers
    <engine/assets/kzassetreference.h>
    <engine/core/kzeffectactions.h>
    <engine/core/kzgameobject3d.h>
    <engine/core/kzobjectmanager.h>
    <engine/math/kzshapes.h>
    <engine/messages/kzpost.h>
    <engine/utilities/kzstringpair.h>
    <game/core/descriptions/describedclass.h>)

set(house_test_headers <filesystem> <fstream> <random> <thread> <gmock/gmock.h>)

set(house_engine_test_headers
    <engine/core/kzobjectmanager.h>
    <engine/messages/kzmessagemanager.h>
    <engine/threads/kzjobqueue.h>)

set(house_game_test_headers
    <engine/assets/kzassetmanager.h>
    <engine/core/kzgamemanager.h>
    <game/core/mobs/mobsystem.h>
    <game/core/towers/towersystem.h>
    <game/core/world/gamesession.h>
    <game/core/world/gameworld.h>)
