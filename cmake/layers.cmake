# Targets are derived from the folders, so a new source file or test needs no change here or in CMakeLists.txt.

# Groups sources into one translation unit per folder and returns the generated files in `result`. `sources` are
# relative to an include directory. CMake's own unity files contain absolute paths, which would stop ccache from
# sharing objects between clones.
function(group_by_folder result target sources)
    list(TRANSFORM sources REPLACE "/[^/]*$" "" OUTPUT_VARIABLE folders)
    list(REMOVE_DUPLICATES folders)
    set(units)
    foreach(folder IN LISTS folders)
        set(lines ${sources})
        list(FILTER lines INCLUDE REGEX "^${folder}/[^/]*$")
        list(TRANSFORM lines REPLACE "(.+)" "#include \"\\1\"\n")
        list(JOIN lines "" content)
        set(unit ${CMAKE_BINARY_DIR}/unity/${target}/${folder}.cpp)
        file(CONFIGURE OUTPUT ${unit} CONTENT "${content}" @ONLY)
        list(APPEND units ${unit})
    endforeach()
    set(${result} ${units} PARENT_SCOPE)
endfunction()

# Adds one static library of all sources below src/FOLDERS.
function(add_layer layer)
    cmake_parse_arguments(PARSE_ARGV 1 arg "" "" "FOLDERS;USES")
    list(TRANSFORM arg_FOLDERS REPLACE "(.+)" "${CMAKE_SOURCE_DIR}/src/\\1/*.cpp" OUTPUT_VARIABLE patterns)
    file(GLOB_RECURSE sources CONFIGURE_DEPENDS RELATIVE ${CMAKE_SOURCE_DIR}/src ${patterns})
    list(REMOVE_ITEM sources server/main.cpp)
    foreach(folder IN LISTS arg_FOLDERS)
        string(REGEX REPLACE "/.*" "" top_folder ${folder})
        set_property(GLOBAL PROPERTY layer_of_${top_folder} ${layer})
    endforeach()
    group_by_folder(sources ${layer} "${sources}")
    add_library(${layer} STATIC ${sources})
    target_include_directories(${layer} PUBLIC ${CMAKE_SOURCE_DIR}/src)
    target_link_libraries(${layer} PUBLIC ${arg_USES})
    if(layer STREQUAL "foundation")
        target_precompile_headers(foundation PRIVATE <foundation/precompiled.h> <../cmake/common_instantiations.h>)
    else()
        target_precompile_headers(${layer} REUSE_FROM foundation)
    endif()

    # Record for tools/check_layers which layers this one may use, and which folders it owns.
    set(seen ${layer})
    foreach(used IN LISTS arg_USES)
        get_property(seen_below GLOBAL PROPERTY seen_by_${used})
        list(APPEND seen ${seen_below})
    endforeach()
    list(REMOVE_DUPLICATES seen)
    set_property(GLOBAL PROPERTY seen_by_${layer} ${seen})
    list(JOIN seen " " seen)
    set_property(GLOBAL APPEND_STRING PROPERTY layer_table "sees ${layer} ${seen}\n")
    foreach(folder IN LISTS arg_FOLDERS)
        set_property(GLOBAL APPEND_STRING PROPERTY layer_table "folder ${folder} ${layer}\n")
    endforeach()
endfunction()

# Fails when a layer includes or calls upwards.
function(check_layers)
    get_property(table GLOBAL PROPERTY layer_table)
    file(CONFIGURE OUTPUT ${CMAKE_BINARY_DIR}/layers.txt CONTENT "${table}" @ONLY)
    add_test(NAME layers COMMAND ${CMAKE_SOURCE_DIR}/tools/check_layers ${CMAKE_BINARY_DIR})
endfunction()

# Turns each line of texts.tsv into a row {id, "text"}, for built_in_texts.cpp.
function(add_built_in_texts)
    set(texts ${CMAKE_SOURCE_DIR}/src/platform/text/texts.tsv)
    set(rows ${CMAKE_BINARY_DIR}/generated/platform/texts.inc)
    file(MAKE_DIRECTORY ${CMAKE_BINARY_DIR}/generated/platform)
    add_custom_command(OUTPUT ${rows} DEPENDS ${texts} VERBATIM
        COMMAND sed -nE -e [[s/"/\\"/g]] -e [[s/^([0-9]+)\t(.*)$/{\1, "\2"},/]] -e "w ${rows}" ${texts})
    target_sources(platform PRIVATE ${rows})
    target_include_directories(platform PRIVATE ${CMAKE_BINARY_DIR}/generated)
endfunction()

# Writes the flags with which clang can compile any file by itself, for tools/check_syntax and for editors: clangd looks
# for build/compile_flags.txt.
function(write_compile_flags)
    set(folders "$<REMOVE_DUPLICATES:$<TARGET_PROPERTY:server_lib,INCLUDE_DIRECTORIES>>")
    set(definitions "$<TARGET_PROPERTY:server_lib,COMPILE_DEFINITIONS>")
    set(options "$<FILTER:$<TARGET_PROPERTY:server_lib,COMPILE_OPTIONS>,INCLUDE,^-D>")
    file(GENERATE OUTPUT ${CMAKE_SOURCE_DIR}/build/compile_flags.txt CONTENT
"-std=c++20
-I${CMAKE_SOURCE_DIR}/tests
-I${CMAKE_BINARY_DIR}/generated
-I$<JOIN:${folders},\n-I>
$<$<BOOL:${definitions}>:-D$<JOIN:${definitions},\n-D>>
$<JOIN:${options},\n>
")
endfunction()

function(add_server)
    add_executable(tidewright_server ${CMAKE_SOURCE_DIR}/src/server/main.cpp)
    target_link_libraries(tidewright_server PRIVATE server_lib)
    target_precompile_headers(tidewright_server REUSE_FROM foundation)
endfunction()

# tests/FOLDER becomes the program tests_FOLDER, linked with the layer of src/FOLDER. Each file of tests/programs is a
# separate executable that the server's tests start.
function(add_tests)
    find_package(GTest REQUIRED)
    include(GoogleTest)

    set(test_folder ${CMAKE_SOURCE_DIR}/tests/support/test_folder.cpp)
    add_library(tests_support STATIC ${test_folder})
    target_include_directories(tests_support PUBLIC ${CMAKE_SOURCE_DIR}/tests)
    target_link_libraries(tests_support PUBLIC foundation GTest::gmock GTest::gtest_main)
    # Optimizing GoogleTest's macros takes far longer than running them.
    target_compile_options(tests_support PUBLIC -O0)
    target_precompile_headers(tests_support PRIVATE <support/precompiled.h> <../cmake/common_instantiations.h>)

    # The other support sources need the world, so only the tests of that layer and above link them.
    file(GLOB world_support CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/tests/support/*.cpp)
    list(REMOVE_ITEM world_support ${test_folder})
    add_library(tests_world_support STATIC ${world_support})
    target_link_libraries(tests_world_support PUBLIC tests_support world)
    target_precompile_headers(tests_world_support REUSE_FROM tests_support)

    file(GLOB_RECURSE all_tests CONFIGURE_DEPENDS RELATIVE ${CMAKE_SOURCE_DIR}/tests ${CMAKE_SOURCE_DIR}/tests/*.cpp)
    set(test_programs ${all_tests})
    list(FILTER test_programs INCLUDE REGEX "^programs/")
    list(TRANSFORM test_programs REPLACE "^programs/(.*)\\.cpp$" "\\1")
    foreach(program IN LISTS test_programs)
        add_executable(${program} ${CMAKE_SOURCE_DIR}/tests/programs/${program}.cpp)
        target_include_directories(${program} PRIVATE ${CMAKE_SOURCE_DIR}/tests)
        target_link_libraries(${program} PRIVATE server_lib)
        target_precompile_headers(${program} REUSE_FROM foundation)
    endforeach()

    list(TRANSFORM all_tests REPLACE "/.*" "" OUTPUT_VARIABLE folders)
    list(REMOVE_DUPLICATES folders)
    list(REMOVE_ITEM folders support programs)
    foreach(folder IN LISTS folders)
        set(sources ${all_tests})
        list(FILTER sources INCLUDE REGEX "^${folder}/")
        group_by_folder(sources tests_${folder} "${sources}")
        get_property(layer GLOBAL PROPERTY layer_of_${folder})
        if(NOT layer)
            message(FATAL_ERROR "tests/${folder} has no counterpart among the folders of src/")
        endif()
        add_executable(tests_${folder} ${sources})
        target_link_libraries(tests_${folder} PRIVATE tests_support ${layer})
        get_property(seen GLOBAL PROPERTY seen_by_${layer})
        if("world" IN_LIST seen)
            target_link_libraries(tests_${folder} PRIVATE tests_world_support)
        endif()
        target_precompile_headers(tests_${folder} REUSE_FROM tests_support)
        if(folder STREQUAL "server")
            file(GLOB simulated CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/tests/support/simulated/*.cpp)
            target_sources(tests_server PRIVATE ${simulated})
            add_dependencies(tests_server tidewright_server ${test_programs})
        endif()
        set(discovery
            TEST_PREFIX ${folder}/
            WORKING_DIRECTORY ${CMAKE_SOURCE_DIR}
            NO_PRETTY_VALUES
            DISCOVERY_MODE PRE_TEST
            DISCOVERY_TIMEOUT 60
            PROPERTIES TIMEOUT 900)
        if(folder STREQUAL "server")
            # Plays in real time for minutes and hardly uses the processor, so it starts first.
            gtest_discover_tests(tests_server TEST_FILTER rescue_slow.* ${discovery} COST 1000)
            list(PREPEND discovery TEST_FILTER -rescue_slow.*)
        endif()
        gtest_discover_tests(tests_${folder} ${discovery})
    endforeach()
endfunction()

# All layers and what the fuzz targets share with the tests.
function(add_fuzz_support)
    add_library(fuzz_support STATIC ${CMAKE_SOURCE_DIR}/tests/support/vehicle_rig.cpp)
    target_include_directories(fuzz_support PUBLIC ${CMAKE_SOURCE_DIR}/tests)
    target_link_libraries(fuzz_support PUBLIC server_lib)
    target_precompile_headers(fuzz_support REUSE_FROM foundation)
endfunction()

# With libFuzzer, fuzz/NAME.cpp becomes the program fuzz_NAME.
function(add_fuzz_targets)
    add_fuzz_support()
    file(GLOB sources CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/fuzz/*.cpp)
    list(REMOVE_ITEM sources ${CMAKE_SOURCE_DIR}/fuzz/replay.cpp)
    foreach(source IN LISTS sources)
        cmake_path(GET source STEM name)
        add_executable(fuzz_${name} ${source})
        target_link_libraries(fuzz_${name} PRIVATE fuzz_support)
        target_precompile_headers(fuzz_${name} REUSE_FROM foundation)
        target_link_options(fuzz_${name} PRIVATE -fsanitize=fuzzer)
    endforeach()
endfunction()

# Without libFuzzer, fuzz/NAME.cpp becomes the test replay_NAME, which runs the inputs kept in fuzz/inputs/NAME.
function(add_replays)
    file(GLOB sources CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/fuzz/*.cpp)
    list(REMOVE_ITEM sources ${CMAKE_SOURCE_DIR}/fuzz/replay.cpp)
    if(NOT sources)
        return()
    endif()
    add_fuzz_support()
    add_library(replay OBJECT ${CMAKE_SOURCE_DIR}/fuzz/replay.cpp)
    foreach(source IN LISTS sources)
        cmake_path(GET source STEM name)
        add_executable(replay_${name} ${source})
        target_link_libraries(replay_${name} PRIVATE replay fuzz_support)
        target_precompile_headers(replay_${name} REUSE_FROM foundation)
        add_test(NAME replay_${name} COMMAND replay_${name} ${CMAKE_SOURCE_DIR}/fuzz/inputs/${name})
        set_tests_properties(replay_${name} PROPERTIES TIMEOUT 900 COST 1) # the longest would end last
    endforeach()
endfunction()

# benchmarks/NAME.cpp becomes the program bench_NAME.
function(add_benchmarks)
    find_package(benchmark REQUIRED)
    pkg_check_modules(fftw REQUIRED IMPORTED_TARGET fftw3f)
    file(GLOB sources CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/benchmarks/*.cpp)
    foreach(source IN LISTS sources)
        cmake_path(GET source STEM name)
        add_executable(bench_${name} ${source})
        target_include_directories(bench_${name} PRIVATE ${CMAKE_SOURCE_DIR}/tests)
        target_link_libraries(bench_${name} PRIVATE server_lib enet PkgConfig::fftw benchmark::benchmark
                                                   benchmark::benchmark_main)
        target_precompile_headers(bench_${name} REUSE_FROM foundation)
    endforeach()
    add_dependencies(bench_crowded_server headless_client)
    add_dependencies(bench_abuse tidewright_server)

    # These use the simulated network of the tests.
    foreach(target bench_abuse bench_characters bench_component_cost bench_fleet bench_draw_lists)
        target_sources(${target} PRIVATE ${CMAKE_SOURCE_DIR}/tests/support/simulated/simulated_session.cpp
                                         ${CMAKE_SOURCE_DIR}/tests/support/test_folder.cpp
                                         ${CMAKE_SOURCE_DIR}/tests/support/vehicle_rig.cpp)
        target_link_libraries(${target} PRIVATE GTest::gmock)
    endforeach()
endfunction()
