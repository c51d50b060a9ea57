# Compiler settings for the whole project.

find_program(CCACHE ccache)
if(CCACHE)
    # Relative paths in the cache's keys, so that other build folders and clones hit too. The other
    # settings let it cache files that use a precompiled header, without reading that header anew each time.
    set(CMAKE_CXX_COMPILER_LAUNCHER
        env CCACHE_BASEDIR=${CMAKE_SOURCE_DIR} CCACHE_NOHASHDIR=1 CCACHE_DEPEND=1 CCACHE_INODECACHE=1
        CCACHE_SLOPPINESS=pch_defines,time_macros ${CCACHE})
endif()

find_program(MOLD mold)
if(MOLD)
    add_link_options(-fuse-ld=mold)
endif()

add_compile_options(-Wall -Wextra -Wno-missing-field-initializers -Wnon-virtual-dtor -Woverloaded-virtual)
if(CMAKE_CXX_COMPILER_ID STREQUAL GNU)
    # g++ 12 warns of ordinary std::string code.
    add_compile_options(-Wno-restrict -Wno-dangling-pointer)
    # This one takes a source that another one includes for a header.
    if(MAILER_TOGETHER)
        add_compile_options(-Wno-subobject-linkage)
    endif()
endif()
if(MAILER_WERROR)
    add_compile_options(-Werror)
    if(CMAKE_CXX_COMPILER_ID STREQUAL GNU)
        # g++ 12 raises these inside the standard library (std::stop_source, for one), depending on what it inlines.
        add_compile_options(-Wno-error=maybe-uninitialized -Wno-error=array-bounds -Wno-error=stringop-overflow
                            -Wno-error=stringop-overread)
    endif()
endif()

set(CMAKE_CXX_FLAGS_RELEASE "-O2")
set(CMAKE_CXX_FLAGS_DEBUG "-Og -g")
set(CMAKE_CXX_FLAGS_SANITIZE "-O1 -g1 -fno-omit-frame-pointer")
# Optimising test code costs more build time than it saves in running.
set(MAILER_TEST_OPTIONS $<$<CONFIG:Release>:-O0>)
if(CMAKE_BUILD_TYPE STREQUAL Sanitize OR CMAKE_BUILD_TYPE STREQUAL Debug)
    add_compile_definitions(_GLIBCXX_ASSERTIONS)
endif()

if(CMAKE_CXX_COMPILER_ID STREQUAL Clang)
    # clang 19 reports what the standard library of g++ 12 itself still uses.
    add_compile_options(-Wno-error=deprecated-declarations)
endif()
if(MAILER_FUZZ)
    add_compile_options(-fsanitize=fuzzer-no-link,address,undefined -fno-sanitize-recover=undefined)
    add_link_options(-fsanitize=address,undefined)
elseif(MAILER_SANITIZE STREQUAL "thread")
    add_compile_options(-fsanitize=thread)
    add_link_options(-fsanitize=thread)
elseif(MAILER_SANITIZE)
    add_compile_options(-fsanitize=address,undefined -fno-sanitize-recover=undefined)
    # Event filters also see objects of the browser engine, which have no type information.
    if(MAILER_GUI)
        add_compile_options(-fno-sanitize=vptr)
    endif()
    add_link_options(-fsanitize=address,undefined)
endif()
