add_custom_target(fuzzers)

# house(NAME [GROUND rooms...]) begins the list of rooms of one program, or of the ground that all
# programs share. Its rooms may use those of the common ground that it names.
function(house name)
    cmake_parse_arguments(ARG "" "" "GROUND" ${ARGN})
    set(house ${name} PARENT_SCOPE)
    set_property(GLOBAL PROPERTY torvale_rooms_of_${name} ${ARG_GROUND})
endfunction()

# rooms_included(RESULT ROOMS FILES) picks those of the rooms whose headers the files include. CMake
# runs again when one of the files changes, as that may include another room.
function(rooms_included result rooms files)
    set(folders)
    foreach(file ${files})
        file(STRINGS ${file} includes REGEX "^ *# *include \"")
        list(TRANSFORM includes REPLACE "^[^\"]*\"(.*)/[^/]*$" "\\1")
        list(APPEND folders ${includes})
    endforeach()
    string(REPLACE "/" "_" folders "${folders}")
    set(included)
    foreach(room ${rooms})
        string(REGEX REPLACE "^${house}_" "" folder ${room})
        if(folder IN_LIST folders)
            list(APPEND included ${room})
        endif()
    endforeach()
    set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${files})
    set(${result} ${included} PARENT_SCOPE)
endfunction()

# room(FOLDER [THREADS] [ONLY rooms...] [LINKS libraries...]) makes one library of the folder, and of
# its *_test.cpp files one test program. Rooms are declared from the ground up: a room may use every
# room of the house declared before it, or just those named by ONLY, and is linked with those that it
# includes. Under the thread sanitizer, only tests of rooms with THREADS are built. Files *_bench.cpp
# and *_fuzz.cpp are programs of their own; a fuzz target starts from the inputs in the folder
# fuzz/PROGRAM, if any.
function(room folder)
    cmake_parse_arguments(ARG "THREADS" "" "ONLY;LINKS" ${ARGN})
    get_property(below GLOBAL PROPERTY torvale_rooms_of_${house})
    string(REPLACE "/" "_" name ${folder})
    if(NOT house STREQUAL common)
        set(name ${house}_${name})
    endif()
    if(ARG_ONLY)
        string(REPLACE "/" "_" only "${ARG_ONLY}")
        string(REGEX REPLACE "([^;]+)" "\\1;${house}_\\1" only "${only}")
        foreach(room ${below})
            if(NOT room IN_LIST only)
                list(REMOVE_ITEM below ${room})
            endif()
        endforeach()
    endif()
    list(REVERSE below)  # the linker wants users before what they use

    file(GLOB sources CONFIGURE_DEPENDS ${folder}/*.cpp)
    file(GLOB tests ${folder}/*_test.cpp)
    file(GLOB benches ${folder}/*_bench.cpp)
    file(GLOB fuzzers ${folder}/*_fuzz.cpp)
    file(GLOB program ${folder}/main.cpp)
    list(REMOVE_ITEM sources ${tests} ${benches} ${fuzzers} ${program})
    file(GLOB headers ${folder}/*.h)
    rooms_included(used "${below}" "${headers};${sources};${program}")
    rooms_included(used_beside "${below}" "${tests};${benches};${fuzzers}")
    if(SANITIZE MATCHES thread AND NOT ARG_THREADS)
        set(tests)
    endif()

    if(sources)
        add_library(${name} STATIC ${sources})
        use_precompiled(${name} precompiled)
        set(scope PUBLIC)
    else()
        add_library(${name} INTERFACE)
        set(scope INTERFACE)
    endif()
    target_include_directories(${name} ${scope} ${CMAKE_SOURCE_DIR}/common
                               ${CMAKE_SOURCE_DIR}/${house})
    target_link_libraries(${name} ${scope} ${used} ${ARG_LINKS})
    set_property(GLOBAL APPEND PROPERTY torvale_rooms_of_${house} ${name})

    if(tests)
        add_executable(${name}_test ${tests})
        target_link_libraries(${name}_test PRIVATE ${name} ${used_beside} GTest::gmock GTest::gtest_main)
        use_precompiled(${name}_test precompiled_test)
        # Rooms with many tests run them as several processes side by side.
        list(LENGTH tests files)
        math(EXPR shards "1 + ${files} / 4")
        foreach(shard RANGE 1 ${shards})
            math(EXPR index "${shard} - 1")
            add_test(NAME ${name}.${shard} COMMAND ${name}_test)
            set_tests_properties(${name}.${shard} PROPERTIES TIMEOUT 600 ENVIRONMENT
                                 "GTEST_TOTAL_SHARDS=${shards};GTEST_SHARD_INDEX=${index}")
        endforeach()
    endif()
    if(NOT SANITIZE)
        foreach(file ${benches})
            get_filename_component(program ${file} NAME_WE)
            add_executable(${program} ${file})
            target_link_libraries(${program} PRIVATE ${name} ${used_beside} benchmark::benchmark_main)
            use_precompiled(${program} precompiled)
        endforeach()
    endif()
    if(FUZZ)
        foreach(file ${fuzzers})
            get_filename_component(program ${file} NAME_WE)
            add_executable(${program} ${file})
            target_link_libraries(${program} PRIVATE ${name} ${used_beside})
            target_link_options(${program} PRIVATE -fsanitize=fuzzer)
            use_precompiled(${program} precompiled)
            add_dependencies(fuzzers ${program})

            set(found ${CMAKE_BINARY_DIR}/corpus/${program})
            file(MAKE_DIRECTORY ${found})
            file(GLOB seeds ${CMAKE_SOURCE_DIR}/fuzz/${program})
            add_test(NAME ${program} COMMAND ${program} -max_total_time=5 -timeout=10
                     ${found} ${seeds})
            set_tests_properties(${program} PROPERTIES TIMEOUT 180 LABELS fuzz)
        endforeach()
    endif()
endfunction()

# ship(PROGRAM) makes of a program's file what people get. Debuggers find the rest beside it. Nothing
# may change the file after that: the helper service knows the core by its digest.
function(ship program)
    if(SANITIZE)
        return()
    endif()
    set(file $<TARGET_FILE:${program}>)
    add_custom_command(TARGET ${program} POST_BUILD
                       COMMAND ${CMAKE_OBJCOPY} --only-keep-debug ${file} ${file}.debug
                       COMMAND ${CMAKE_OBJCOPY} --strip-debug --add-gnu-debuglink=${file}.debug ${file})
endfunction()
