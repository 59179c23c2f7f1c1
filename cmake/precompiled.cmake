# The standard library, fmt and GoogleTest are read once for all files, which halves the time to
# compile one. CMake's own precompiled headers name the build folder within, so that no other
# checkout could take them from the compiler cache; these start from a header of the system instead.
function(add_precompiled name header)
    set_source_files_properties(${header} PROPERTIES LANGUAGE CXX)
    add_library(${name} OBJECT ${header})
    target_compile_options(${name} PRIVATE -x c++-header -fpch-instantiate-templates
                           -Xclang -fno-pch-timestamp -include bits/stdc++.h)
endfunction()
add_precompiled(precompiled /usr/include/fmt/format.h)
target_link_libraries(precompiled PRIVATE fmt::fmt)
add_precompiled(precompiled_test /usr/include/gmock/gmock.h)
target_compile_options(precompiled_test PRIVATE "SHELL:-include fmt/format.h")
target_link_libraries(precompiled_test PRIVATE fmt::fmt GTest::gmock)

# use_precompiled(TARGET NAME) lets the target's files start from what NAME has read.
function(use_precompiled target name)
    get_target_property(header ${name} SOURCES)
    set(file CMakeFiles/${name}.dir${header}.o)
    get_target_property(sources ${target} SOURCES)
    set_source_files_properties(${sources} PROPERTIES OBJECT_DEPENDS ${CMAKE_BINARY_DIR}/${file})
    target_compile_options(${target} PRIVATE -include-pch ${file})
    target_link_libraries(${target} PRIVATE fmt::fmt)
endfunction()
