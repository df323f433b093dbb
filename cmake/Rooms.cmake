# Compiler settings and the `room` command: one static library for each folder
# of src/, its tests from tests/<room>/ and its benchmarks from
# tests/<room>/bench/, all found by themselves when files are added.

find_package(Threads REQUIRED)
find_package(GTest)
find_package(benchmark QUIET)

option(LUMARIS_WERROR "Treat warnings as errors" OFF)
set(LUMARIS_SANITIZE "" CACHE STRING "Sanitizers to build with: address, undefined or thread")

if(NOT CMAKE_BUILD_TYPE)
  set(CMAKE_BUILD_TYPE Release CACHE STRING "" FORCE)
endif()

add_library(lumaris_options INTERFACE)
# GCC 12 sees overlapping copies in its own std::string: -Wrestrict is of no use here.
target_compile_options(lumaris_options INTERFACE -Wall -Wextra
  $<$<CXX_COMPILER_ID:GNU>:-Wno-restrict> $<$<BOOL:${LUMARIS_WERROR}>:-Werror>)
if(LUMARIS_SANITIZE)
  add_compile_options(-fsanitize=${LUMARIS_SANITIZE} -fno-sanitize-recover=all -fno-omit-frame-pointer -g)
  add_link_options(-fsanitize=${LUMARIS_SANITIZE})
  # With checks in between, GCC 12 loses sight of what <regex> initialises.
  add_compile_options($<$<CXX_COMPILER_ID:GNU>:-Wno-maybe-uninitialized>)
endif()

# room(<folder> [rooms it may include...])
#
# A room sees its own headers and those of the rooms named here (and of the
# rooms that these name): a layout under <build>/include/<room>/ links to the
# sources, so that an include that breaks the layering does not compile.
function(room folder)
  string(REPLACE "/" "_" name ${folder})
  set(source ${CMAKE_SOURCE_DIR}/src/${folder})
  file(GLOB sources CONFIGURE_DEPENDS ${source}/*.cpp)
  file(GLOB headers CONFIGURE_DEPENDS ${source}/*.h)

  set(view ${CMAKE_BINARY_DIR}/include/${name})
  get_filename_component(parent ${view}/${folder} DIRECTORY)
  file(MAKE_DIRECTORY ${parent})
  if(NOT EXISTS ${view}/${folder})
    file(CREATE_LINK ${source} ${view}/${folder} SYMBOLIC)
  endif()

  set(needs "")
  foreach(need ${ARGN})
    string(REPLACE "/" "_" need ${need})
    list(APPEND needs ${need})
  endforeach()

  if(sources)
    add_library(${name} STATIC ${sources} ${headers})
    target_link_libraries(${name} PRIVATE lumaris_options PUBLIC ${needs} Threads::Threads)
    target_include_directories(${name} PUBLIC ${view})
  else()
    add_library(${name} INTERFACE)
    target_link_libraries(${name} INTERFACE ${needs} Threads::Threads)
    target_include_directories(${name} INTERFACE ${view})
  endif()

  file(GLOB tests CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/tests/${folder}/*.cpp)
  if(tests AND GTest_FOUND)
    add_executable(${name}_tests ${tests})
    target_link_libraries(${name}_tests PRIVATE lumaris_options ${name} GTest::gtest_main)
    # GCC 14 sees faults in its own std::optional, std::sort and std::vector.
    target_compile_options(${name}_tests PRIVATE
      $<$<CXX_COMPILER_ID:GNU>:-Wno-maybe-uninitialized -Wno-stringop-overread -Wno-stringop-overflow>)
    target_compile_definitions(${name}_tests PRIVATE
      TEST_DATA="${CMAKE_SOURCE_DIR}/tests/${folder}"
      SOURCE_ROOT="${CMAKE_SOURCE_DIR}")
    add_test(NAME ${name} COMMAND ${name}_tests)
    # What only the tests of a room need, such as a database library.
    include(${CMAKE_SOURCE_DIR}/tests/${folder}/deps.cmake OPTIONAL)
  endif()

  file(GLOB benches CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/tests/${folder}/bench/*.cpp)
  if(benches AND benchmark_FOUND)
    add_executable(${name}_bench EXCLUDE_FROM_ALL ${benches})
    target_link_libraries(${name}_bench PRIVATE lumaris_options ${name} benchmark::benchmark_main GTest::gtest)
    target_compile_definitions(${name}_bench PRIVATE SOURCE_ROOT="${CMAKE_SOURCE_DIR}")
    set_property(GLOBAL APPEND PROPERTY LUMARIS_BENCHES ${name}_bench)
  endif()
endfunction()
