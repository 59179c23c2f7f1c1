# Assertions stay on in every build, so no NDEBUG.
set(CMAKE_CXX_FLAGS_RELEASE "-O2 -g1")
set(CMAKE_CXX_FLAGS_DEBUG "-O0 -g")
set(CMAKE_C_FLAGS_RELEASE "-O2 -g1")
set(CMAKE_C_FLAGS_DEBUG "-O0 -g")

add_compile_options(-Wall -Wextra -Werror -Wno-missing-field-initializers)
add_link_options(-fuse-ld=lld)
add_compile_options(-fPIC)  # Qt asks for it, and one kind of code lets all share what is precompiled

set(SANITIZE "" CACHE STRING "Sanitizers to build with, such as address,undefined or thread")
if(SANITIZE)
    add_compile_options(-fsanitize=${SANITIZE} -fno-omit-frame-pointer
                        -fno-sanitize-recover=all -g1)  # lines are enough for their reports
    add_link_options(-fsanitize=${SANITIZE})
endif()
if(SANITIZE MATCHES undefined)
    add_compile_options(-fno-sanitize=vptr)  # it needs descriptors, which some tests take away
endif()

# Fuzz targets come with the address sanitizer, and need to see which code runs.
if(SANITIZE MATCHES address)
    set(FUZZ ON)
    add_compile_options(-fsanitize=fuzzer-no-link)
endif()

# One cache for all checkouts: paths inside a checkout count as relative.
find_program(CCACHE ccache)
if(CCACHE)
    set(CMAKE_CXX_COMPILER_LAUNCHER /usr/bin/env CCACHE_BASEDIR=${CMAKE_SOURCE_DIR}
        CCACHE_NOHASHDIR=1 CCACHE_SLOPPINESS=pch_defines,time_macros ${CCACHE})
    set(CMAKE_C_COMPILER_LAUNCHER ${CMAKE_CXX_COMPILER_LAUNCHER})
    add_compile_options(-fdebug-compilation-dir=.)
endif()
