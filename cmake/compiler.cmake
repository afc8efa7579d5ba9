# Clang builds Pexlo in half the time that GCC takes, so it is chosen where it is there. -DPEXLO_COMPILER=… names another.
find_program(PEXLO_COMPILER NAMES clang++-19 c++ REQUIRED)
if(NOT CMAKE_CXX_COMPILER STREQUAL PEXLO_COMPILER)
  # A build folder that began with another compiler forgets what it learned of that one.
  file(REMOVE_RECURSE ${CMAKE_BINARY_DIR}/CMakeFiles/${CMAKE_VERSION})
  set(CMAKE_CXX_COMPILER ${PEXLO_COMPILER} CACHE FILEPATH "" FORCE)
endif()
