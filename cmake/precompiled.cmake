# Reading the standard library, fmt and the JSON library takes more than half of a file's compile time, so they are
# read once: `precompiled` for the program, `precompiled_test` for its tests, which also get cmake/printed.h.
find_package(fmt REQUIRED)
find_package(nlohmann_json REQUIRED)

set(common_headers <algorithm> <array> <atomic> <chrono> <condition_variable> <deque> <expected> <filesystem> <functional>
    <future> <map> <memory> <mutex> <optional> <ranges> <set> <span> <string> <thread> <variant> <vector>
    <fmt/format.h> <nlohmann/json.hpp>)
file(CONFIGURE OUTPUT ${CMAKE_BINARY_DIR}/empty.cpp CONTENT "")

if(CMAKE_CXX_COMPILER_ID STREQUAL Clang)
  # CMake would also name the header, by a path that the compiler cache takes for part of what is compiled.
  set(CMAKE_CXX_COMPILE_OPTIONS_USE_PCH -Xclang -include-pch -Xclang <PCH_FILE>)
endif()

function(add_precompiled name library)
  add_library(${name} OBJECT ${CMAKE_BINARY_DIR}/empty.cpp)
  target_link_libraries(${name} PRIVATE ${library})
  target_precompile_headers(${name} PRIVATE ${ARGN})
  if(CMAKE_CXX_COMPILER_ID STREQUAL Clang)
    # An update of the system gives headers other dates, and mostly leaves them as they were.
    target_compile_options(${name} PRIVATE "SHELL:-Xclang -fno-pch-timestamp")
  endif()
  # The result holds this checkout's paths and is not for sharing. The compiler cache goes by the ".sum" in its place,
  # so that all checkouts still share what they compile with it.
  set_target_properties(${name} PROPERTIES CXX_COMPILER_LAUNCHER "")
  string(REPLACE "${printed}" "${printed_digest}" headers "${ARGN}")
  file(CONFIGURE OUTPUT ${CMAKE_BINARY_DIR}/CMakeFiles/${name}.dir/cmake_pch.hxx${CMAKE_PCH_EXTENSION}.sum
       CONTENT "${headers} ${fmt_VERSION} ${nlohmann_json_VERSION} ${GTest_VERSION} ${CMAKE_CXX_COMPILER_VERSION}\n")
endfunction()

set(printed ${CMAKE_SOURCE_DIR}/cmake/printed.h)
file(SHA256 ${printed} printed_digest)
set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${printed})

add_precompiled(precompiled fmt::fmt ${common_headers})
add_precompiled(precompiled_test "fmt::fmt;GTest::gmock" ${common_headers} <gmock/gmock.h> ${printed})
target_compile_options(precompiled_test PRIVATE -O0)
