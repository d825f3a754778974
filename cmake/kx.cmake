# How each kind of module is built. A folder's CMakeLists.txt names its files; everything else stands here.

add_compile_options(-fPIC -Wall -Wextra -Wno-missing-field-initializers -Werror -fno-semantic-interposition)
add_link_options(-Wl,--compress-debug-sections=zlib)
set(CMAKE_LINK_DEPENDS_NO_SHARED ON)    # a change inside a library doesn't link a hundred plug-ins again
add_compile_definitions(QT_NO_KEYWORDS)
include_directories(${PROJECT_SOURCE_DIR} ${PROJECT_SOURCE_DIR}/platform)
if(CMAKE_SYSTEM_PROCESSOR STREQUAL x86_64)
    set(KX_X86 ON)      # the code asks for __x86_64__
else()
    add_compile_options(-fsigned-char -ffp-contract=off)    # as on x86-64, so that pages come out the same
endif()

set(CMAKE_CXX_FLAGS_RELEASE "-O2 -g1")
set(CMAKE_C_FLAGS_RELEASE "-O2 -g1")
set(CMAKE_CXX_FLAGS_DEBUG "-O0 -g")

set(KX_SANITIZE "" CACHE STRING "address,undefined or thread: builds the libraries and their tests with that sanitizer")
set(KX_FAST -O3)
if(KX_SANITIZE)
    set(CMAKE_CXX_FLAGS_RELEASE "-O1 -g1")     # compiles sooner, and reports name the right lines
    set(KX_FAST -O1)
    add_compile_options(-fsanitize=${KX_SANITIZE} -fno-omit-frame-pointer -Wno-maybe-uninitialized)   # GCC 12 misreads its own checks
    # With these three GCC can't tell while compiling that a description's function is there. A null pointer still ends the program.
    add_compile_options(-fno-sanitize=null,nonnull-attribute,returns-nonnull-attribute)
    add_link_options(-fsanitize=${KX_SANITIZE})
endif()

# The build tree has the layout of an installation, so programs run from both.
set(KX_TREE ${CMAKE_BINARY_DIR}/tree)
set(CMAKE_RUNTIME_OUTPUT_DIRECTORY ${KX_TREE}/bin)
set(CMAKE_LIBRARY_OUTPUT_DIRECTORY ${KX_TREE}/local/lib)

# What an installation needs; tests and benchmarks come with `all`.
add_custom_target(system)

# Reading the standard library's headers is a quarter of compiling a file, so they are read once, and once more with the tests' own.
if(KX_SANITIZE OR CMAKE_BUILD_TYPE STREQUAL Debug)
    set(CMAKE_DISABLE_PRECOMPILE_HEADERS ON)   # there some files are optimised and others not
endif()
function(kx_precompile name)
    file(CONFIGURE OUTPUT ${name}.cpp CONTENT "")
    add_library(${name} OBJECT ${CMAKE_BINARY_DIR}/${name}.cpp)
    target_precompile_headers(${name} PRIVATE <algorithm> <array> <atomic> <chrono> <cmath> <condition_variable> <filesystem> <functional>
                              <map> <memory> <mutex> <optional> <span> <string> <thread> <vector> ${ARGN})
endfunction()
set(KX_TEST_OPTIONS -Wno-maybe-uninitialized    # GCC 12 is wrong about tables of records
                    $<$<CONFIG:Release>:-Og>)   # else tests are most of the build's time
kx_precompile(standard_headers)
kx_precompile(test_headers <fstream> <gtest/gtest.h>)
target_compile_options(test_headers PRIVATE ${KX_TEST_OPTIONS})
target_link_libraries(test_headers PRIVATE GTest::gtest)

# For libraries of many files.
function(kx_use_standard_headers)
    foreach(target ${ARGN})
        target_precompile_headers(${target} REUSE_FROM standard_headers)
    endforeach()
endfunction()

# Folders that exist; each is one module or one family of plug-ins.
function(kx_add_folders)
    foreach(folder ${ARGN})
        if(EXISTS ${PROJECT_SOURCE_DIR}/${folder}/CMakeLists.txt)
            add_subdirectory(${PROJECT_SOURCE_DIR}/${folder} ${PROJECT_BINARY_DIR}/${folder})
        endif()
    endforeach()
endfunction()

# Files of one folder of a library. FAST: line and kernel code, which needs -O3 to be vectorised.
function(kx_sources target)
    cmake_parse_arguments(ARG "FAST" "" "" ${ARGN})
    target_sources(${target} PRIVATE ${ARG_UNPARSED_ARGUMENTS})
    if(ARG_FAST)
        set_property(SOURCE ${ARG_UNPARSED_ARGUMENTS} TARGET_DIRECTORY ${target} APPEND PROPERTY COMPILE_OPTIONS ${KX_FAST})
    endif()
endfunction()

# A shared library of the system, installed in local/lib.
function(add_kx_library name)
    add_library(${name} SHARED ${ARGN})
    set_target_properties(${name} PROPERTIES INSTALL_RPATH "$ORIGIN")
    install(TARGETS ${name} LIBRARY DESTINATION local/lib)
    add_dependencies(system ${name})
endfunction()

# A program; `main` only reads arguments and starts a library.
function(add_kx_program name)
    add_executable(${name} ${ARGN})
    set_target_properties(${name} PROPERTIES INSTALL_RPATH "$ORIGIN/../local/lib")
    install(TARGETS ${name} RUNTIME DESTINATION bin)
    add_dependencies(system ${name})
endfunction()

# The digest by which a host refuses a plug-in that was built from other headers.
file(GLOB_RECURSE KX_HEADERS CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/platform/kxlib/*.h)
add_custom_command(OUTPUT ${CMAKE_BINARY_DIR}/kx_interface.cpp
    COMMAND ${CMAKE_COMMAND} -DOUT=${CMAKE_BINARY_DIR}/kx_interface.cpp -DROOT=${PROJECT_SOURCE_DIR}/platform/kxlib
            -P ${PROJECT_SOURCE_DIR}/cmake/interface_digest.cmake
    DEPENDS ${KX_HEADERS} ${PROJECT_SOURCE_DIR}/cmake/interface_digest.cmake VERBATIM)
add_library(kx_interface OBJECT ${CMAKE_BINARY_DIR}/kx_interface.cpp)
target_compile_options(kx_interface PRIVATE --param=asan-globals=0)     # every plug-in has one: the address sanitizer takes that for a mistake

# The digest by which machines of a cluster know that they were built from the same sources. It is a file beside the
# programs, so that nothing is linked again for it.
file(GLOB_RECURSE KX_SOURCES CONFIGURE_DEPENDS RELATIVE ${PROJECT_SOURCE_DIR} platform/*.cpp platform/*.h libs/*.cpp libs/*.h
     shared/*.cpp shared/*.h plugins/*.cpp plugins/*.h programs/*.cpp programs/*.h)
list(FILTER KX_SOURCES EXCLUDE REGEX "_(test|bench)\\.cpp$|/testing/")
list(JOIN KX_SOURCES "\n" names)
file(CONFIGURE OUTPUT ${CMAKE_BINARY_DIR}/sources.txt CONTENT "${names}\n")
add_custom_command(OUTPUT ${KX_TREE}/lib/built_from
    COMMAND sh -c [[xargs sha256sum <"$1" | sha256sum | cut -c1-64 >"$2"]] - ${CMAKE_BINARY_DIR}/sources.txt ${KX_TREE}/lib/built_from
    DEPENDS ${KX_SOURCES} ${CMAKE_BINARY_DIR}/sources.txt WORKING_DIRECTORY ${PROJECT_SOURCE_DIR} VERBATIM)
add_custom_target(built_from DEPENDS ${KX_TREE}/lib/built_from)
add_dependencies(system built_from)
install(FILES ${KX_TREE}/lib/built_from DESTINATION lib)

# One loadable module: only its entry points are visible.
function(kx_add_module name directory)
    add_library(${name} MODULE ${ARGN} $<TARGET_OBJECTS:kx_interface>)
    set_target_properties(${name} PROPERTIES PREFIX "" CXX_VISIBILITY_PRESET hidden VISIBILITY_INLINES_HIDDEN ON
        LIBRARY_OUTPUT_DIRECTORY ${directory})
    target_link_options(${name} PRIVATE -Wl,--version-script=${PROJECT_SOURCE_DIR}/cmake/plugin.map -Wl,--no-undefined)
    target_link_libraries(${name} PRIVATE kxlib)
endfunction()

# One that is installed.
function(kx_add_plugin name folder)
    cmake_parse_arguments(ARG "" "" "LINK" ${ARGN})
    kx_add_module(${name} ${KX_TREE}/${folder} ${ARG_UNPARSED_ARGUMENTS})
    set_target_properties(${name} PROPERTIES INSTALL_RPATH "$ORIGIN/../../local/lib")
    target_compile_options(${name} PRIVATE ${KX_FAST})
    target_link_libraries(${name} PRIVATE ${ARG_LINK})
    install(TARGETS ${name} LIBRARY DESTINATION ${folder})
    add_dependencies(system ${name})
    set_property(GLOBAL APPEND PROPERTY KX_PLUGINS ${name})
endfunction()
# A printer's description. LINK names its engine first.
function(add_output_driver name)
    cmake_parse_arguments(ARG "" "" "LINK" ${ARGN})
    kx_add_plugin(${name} lib/drivers ${ARGN})
    list(GET ARG_LINK 0 engine)
    get_target_property(header ${engine} PRECOMPILE_HEADERS)
    if(header)
        target_precompile_headers(${name} REUSE_FROM ${engine})
    endif()
endfunction()
# Code that several drivers compile in. STATIC: each takes what it calls; OBJECT: entry points, which nobody calls.
# HEADER: what an engine's descriptions include, from the project's root. It is compiled once for all of them.
function(add_driver_code name kind)
    cmake_parse_arguments(ARG "" "HEADER" "LINK" ${ARGN})
    add_library(${name} ${kind} ${ARG_UNPARSED_ARGUMENTS})
    set_target_properties(${name} PROPERTIES CXX_VISIBILITY_PRESET hidden VISIBILITY_INLINES_HIDDEN ON)
    target_compile_options(${name} PRIVATE ${KX_FAST})
    target_link_libraries(${name} PUBLIC ${ARG_LINK})
    if(ARG_HEADER)
        target_precompile_headers(${name} PRIVATE <${ARG_HEADER}>)
    endif()
endfunction()
function(add_input_filter name)
    kx_add_plugin(${name} lib/inputfilters ${ARGN})
endfunction()
function(add_destination name)
    kx_add_plugin(${name} lib/destinations ${ARGN})
endfunction()
function(add_render_effect name)
    kx_add_plugin(${name} lib/effects ${ARGN})
endfunction()
function(add_book_filter name)
    kx_add_plugin(${name} lib/bookfilters ${ARGN})
endfunction()
function(add_meter name)
    kx_add_plugin(${name} lib/readers ${ARGN})
endfunction()
function(add_swatch_module name)
    kx_add_plugin(${name} lib/swatch ${ARGN})
endfunction()

# The stand-in of a maker's kit. It lies in the build's tree; an installation gets it only by
# `cmake --install BUILD --component standins`. Paths count from the installation's root.
#   add_standin(fdx Frameworks/libfdx.so standin.cpp)
# NAMES: further paths of the same module, as links. EMPTY: files that only have to exist.
# DATA: a folder of the sources that is laid out like an installation.
# FOR_TESTS: the path counts from the tests' folder, and nothing is installed.
add_custom_target(standins)
function(add_standin name path)
    cmake_parse_arguments(ARG "FOR_TESTS" "DATA" "NAMES;EMPTY;LINK" ${ARGN})
    set(root ${KX_TREE})
    if(ARG_FOR_TESTS)
        set(root ${CMAKE_BINARY_DIR}/tests)
    endif()
    cmake_path(GET path PARENT_PATH folder)
    cmake_path(GET path FILENAME file)
    add_library(standin_${name} MODULE ${ARG_UNPARSED_ARGUMENTS})
    set_target_properties(standin_${name} PROPERTIES PREFIX "" SUFFIX "" OUTPUT_NAME ${file} SKIP_BUILD_RPATH ON
        LIBRARY_OUTPUT_DIRECTORY ${root}/${folder} CXX_VISIBILITY_PRESET hidden VISIBILITY_INLINES_HIDDEN ON)
    target_link_libraries(standin_${name} PRIVATE standin_common ${ARG_LINK})
    target_link_options(standin_${name} PRIVATE -Wl,--no-undefined)
    add_dependencies(standins standin_${name})

    if(ARG_DATA)
        cmake_path(ABSOLUTE_PATH ARG_DATA)
        file(GLOB_RECURSE data CONFIGURE_DEPENDS RELATIVE ${ARG_DATA} ${ARG_DATA}/*)
    endif()
    foreach(file IN LISTS path data ARG_NAMES ARG_EMPTY)
        cmake_path(GET file PARENT_PATH folder)
        file(MAKE_DIRECTORY ${root}/${folder})
        if(file IN_LIST data)
            configure_file(${ARG_DATA}/${file} ${root}/${file} COPYONLY)
        elseif(file IN_LIST ARG_NAMES)
            file(RELATIVE_PATH module ${root}/${folder} ${root}/${path})
            file(CREATE_LINK ${module} ${root}/${file} SYMBOLIC)
        elseif(file IN_LIST ARG_EMPTY)
            file(TOUCH ${root}/${file})
        endif()
        if(NOT ARG_FOR_TESTS)
            install(FILES ${root}/${file} DESTINATION ${folder} COMPONENT standins EXCLUDE_FROM_ALL)
        endif()
    endforeach()
endfunction()

# Files of a program or library with windows or signals: headers with Q_OBJECT, and .qrc files.
function(kx_qt_sources target)
    foreach(file ${ARGN})
        if(file MATCHES "\\.qrc$")
            qt5_add_resources(generated ${file})
        else()
            qt5_wrap_cpp(generated ${file})
        endif()
    endforeach()
    target_sources(${target} PRIVATE ${generated})
endfunction()

# A plug-in that only tests load, in a folder below theirs.
function(add_test_plugin name folder)
    kx_add_module(${name} ${CMAKE_BINARY_DIR}/tests/${folder} ${ARGN})
endfunction()

# Unit tests of one folder: one program, run by ctest.
#   kx_tests(items FILES codec_test.cpp LINK kxlib)
function(kx_tests name)
    cmake_parse_arguments(ARG "" "" "FILES;LINK;DEPENDS" ${ARGN})
    set(timeout 1200)  # for what hangs: beside several builds, some programs take ten minutes
    if(KX_SANITIZE)
        set(timeout 6000)
    endif()
    add_executable(test_${name} ${ARG_FILES})
    set_target_properties(test_${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/tests)
    target_link_libraries(test_${name} PRIVATE ${ARG_LINK} GTest::gtest GTest::gtest_main)
    target_compile_options(test_${name} PRIVATE ${KX_TEST_OPTIONS})
    target_precompile_headers(test_${name} REUSE_FROM test_headers)
    target_compile_definitions(test_${name} PRIVATE KX_TREE="${KX_TREE}" KX_SOURCE="${PROJECT_SOURCE_DIR}")
    if(ARG_DEPENDS)
        add_dependencies(test_${name} ${ARG_DEPENDS})
    endif()
    add_test(NAME ${name} COMMAND test_${name} WORKING_DIRECTORY ${CMAKE_BINARY_DIR}/tests)
    set_tests_properties(${name} PROPERTIES TIMEOUT ${timeout})
endfunction()

# Benchmarks of one folder, run by ./bench. They print one line a figure.
function(kx_bench name)
    cmake_parse_arguments(ARG "" "" "FILES;LINK" ${ARGN})
    add_executable(bench_${name} ${ARG_FILES})
    set_target_properties(bench_${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/bench)
    target_compile_options(bench_${name} PRIVATE -O3)
    target_compile_definitions(bench_${name} PRIVATE KX_TREE="${KX_TREE}" KX_SOURCE="${PROJECT_SOURCE_DIR}")
    target_link_libraries(bench_${name} PRIVATE ${ARG_LINK})
endfunction()
