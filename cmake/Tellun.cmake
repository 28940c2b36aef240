# How every part of the project is compiled and linked.

set(CMAKE_CXX_STANDARD 23)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_C_STANDARD 11)
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
set(CMAKE_RUNTIME_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR}/bin)
# Designated initializers leave fields out on purpose.
add_compile_options(-Wall -Wextra -Wpedantic -Wno-missing-field-initializers -fno-strict-aliasing)
if(CMAKE_CXX_COMPILER_ID STREQUAL GNU)
  add_compile_options(-Wno-maybe-uninitialized) # false alarms about moved variants and optionals
endif()
add_compile_definitions(_GNU_SOURCE)

set(CMAKE_FIND_PACKAGE_TARGETS_GLOBAL ON) # for programs of another project that are linked with ours
find_package(PkgConfig REQUIRED)
find_package(Threads REQUIRED)
find_package(OpenSSL 3.5 REQUIRED)
find_package(fmt REQUIRED)

# libcurl and gRPC must load the same OpenSSL as our own code. Only an RPATH covers them: a RUNPATH, the
# linker's default, holds for direct dependencies alone, and they would bring in the system's older version.
if(TELLUN_OPENSSL_ROOT)
  get_filename_component(openssl_library_folder ${OPENSSL_SSL_LIBRARY} DIRECTORY)
  set_property(TARGET OpenSSL::Crypto APPEND PROPERTY INTERFACE_LINK_OPTIONS
               -Wl,--disable-new-dtags,-rpath,${openssl_library_folder})
  set(CMAKE_SKIP_RPATH ON) # CMake's own would warn that the system's OpenSSL is hidden, which is the aim
endif()

# tellun_sources(VARIABLE [patterns…]): all sources of this folder, and the other files that match.
function(tellun_sources variable)
  list(TRANSFORM ARGN PREPEND ${CMAKE_CURRENT_SOURCE_DIR}/)
  file(GLOB_RECURSE found CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/*.cpp ${CMAKE_CURRENT_SOURCE_DIR}/*.c ${ARGN})
  # A folder below with a CMakeLists.txt of its own is a module of its own.
  file(GLOB_RECURSE nested CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/*/CMakeLists.txt)
  foreach(list_file ${nested})
    get_filename_component(folder ${list_file} DIRECTORY)
    string(REGEX REPLACE "([][+.*()^])" "\\\\\\1" folder_pattern ${folder})
    list(FILTER found EXCLUDE REGEX "^${folder_pattern}/")
  endforeach()
  set(${variable} ${found} PARENT_SCOPE)
endfunction()

# tellun_module(NAME [libraries…]): all sources of this folder as the static library tellun_NAME. A header beside which
# no source stands gets one of a single line, so that every header is known to compile alone. These are built with
# everything else, but not for a program that only uses the module.
function(tellun_module name)
  tellun_sources(sources *.h)
  foreach(header ${sources})
    string(REGEX REPLACE "\\.h$" ".cpp" own_source ${header})
    if(NOT own_source IN_LIST sources)
      file(RELATIVE_PATH place ${CMAKE_CURRENT_SOURCE_DIR} ${header})
      string(MAKE_C_IDENTIFIER ${place} source)
      file(RELATIVE_PATH place ${CMAKE_CURRENT_BINARY_DIR} ${header}) # the same in all clones, for the compiler cache
      file(CONFIGURE OUTPUT ${source}.cpp CONTENT "#include \"${place}\"\n")
      list(APPEND lone_headers ${CMAKE_CURRENT_BINARY_DIR}/${source}.cpp)
    endif()
  endforeach()
  add_library(tellun_${name} STATIC ${sources})
  set_target_properties(tellun_${name} PROPERTIES LINKER_LANGUAGE CXX) # some have nothing but headers
  target_include_directories(tellun_${name} PUBLIC ${PROJECT_SOURCE_DIR}/src)
  target_compile_features(tellun_${name} PUBLIC cxx_std_23) # also for programs of another project
  target_link_libraries(tellun_${name} PUBLIC ${ARGN})
  if(lone_headers)
    add_library(tellun_${name}_headers OBJECT ${lone_headers})
    target_link_libraries(tellun_${name}_headers PRIVATE tellun_${name})
  endif()
endfunction()

# tellun_test(NAME [libraries…]): all sources of this folder as the test program test_NAME.
function(tellun_test name)
  tellun_sources(sources)
  add_executable(test_${name} ${PROJECT_SOURCE_DIR}/tests/TestRoot.cpp ${sources})
  target_include_directories(test_${name} PRIVATE ${PROJECT_SOURCE_DIR}/src ${PROJECT_SOURCE_DIR}/tests)
  target_link_libraries(test_${name} PRIVATE ${ARGN} GTest::gmock GTest::gtest_main)
  gtest_discover_tests(test_${name} DISCOVERY_TIMEOUT 60 PROPERTIES TIMEOUT 120)
endfunction()

# Adds every folder below this one that has a CMakeLists.txt.
function(tellun_subdirectories)
  file(GLOB lists CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/*/CMakeLists.txt)
  foreach(list_file ${lists})
    get_filename_component(folder ${list_file} DIRECTORY)
    add_subdirectory(${folder})
  endforeach()
endfunction()
