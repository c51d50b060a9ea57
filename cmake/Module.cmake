# mailer_module([GUI] [DEPENDS module...] [LIBRARIES target...] [TEST_DEPENDS module...] [ALONE file...]
#               [TESTED_BY module or file or folder below tests/...])
#
# Makes the calling folder a module: a static library of its *.cpp files, one test program of its *_test.cpp
# files, and one fuzz target for each *_fuzz.cpp file. DEPENDS names modules by their folder below mailer/
# (message/rfc822), LIBRARIES names anything else, and TEST_DEPENDS what only the tests use (modules, or
# support/net for the test servers). Only GUI modules get Qt. A module without tests beside its sources names
# those that cover it after TESTED_BY, and "./test MODULE" runs them.
#
# The sources of a module are compiled four at a time, which saves most of the time spent on headers. So two files
# of a module can't use one name for different things in their unnamed namespaces. ALONE names files that are
# compiled by themselves, because they bring the names of a whole namespace into scope.
function(mailer_module)
    cmake_parse_arguments(MODULE "GUI" "" "DEPENDS;LIBRARIES;TEST_DEPENDS;ALONE;TESTED_BY" ${ARGN})
    if(MODULE_GUI AND NOT MAILER_GUI)
        return()
    endif()
    cmake_path(RELATIVE_PATH CMAKE_CURRENT_SOURCE_DIR BASE_DIRECTORY ${PROJECT_SOURCE_DIR}/mailer
               OUTPUT_VARIABLE folder)
    string(REPLACE "/" "_" module ${folder})
    list(TRANSFORM MODULE_DEPENDS REPLACE "/" "_")
    list(TRANSFORM MODULE_TEST_DEPENDS REPLACE "/" "_")

    file(GLOB sources CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/*.cpp ${CMAKE_CURRENT_SOURCE_DIR}/*.h)
    set(tests ${sources})
    list(FILTER tests INCLUDE REGEX "_test\\.cpp$")
    set(fuzzers ${sources})
    list(FILTER fuzzers INCLUDE REGEX "_fuzz\\.cpp$")
    list(FILTER sources EXCLUDE REGEX "_(test|fuzz)\\.cpp$")
    if(NOT tests AND NOT MODULE_TESTED_BY)
        message(SEND_ERROR "${folder} has neither tests of its own nor TESTED_BY")
    endif()

    mailer_compile_together(sources ${folder} ${MODULE_ALONE})
    add_library(${module} STATIC ${sources})
    set_target_properties(${module} PROPERTIES LINKER_LANGUAGE CXX)
    target_include_directories(${module} PUBLIC ${PROJECT_SOURCE_DIR}/mailer)
    target_link_libraries(${module} PUBLIC ${MODULE_DEPENDS} ${MODULE_LIBRARIES} Threads::Threads)
    if(MODULE_GUI)
        set_target_properties(${module} PROPERTIES AUTOMOC ON AUTOGEN_ORIGIN_DEPENDS OFF)
        target_link_libraries(${module} PUBLIC Qt6::Widgets)
        mailer_precompile(${module} GUI)
        set_property(GLOBAL APPEND PROPERTY MAILER_WINDOW_MODULES ${module})
    else()
        mailer_precompile(${module})
        set_property(GLOBAL APPEND PROPERTY MAILER_ENGINE_MODULES ${module})
    endif()

    if(MAILER_FUZZ)
        foreach(fuzzer IN LISTS fuzzers)
            cmake_path(GET fuzzer STEM name)
            add_executable(${name} ${fuzzer})
            target_link_libraries(${name} PRIVATE ${module})
            target_link_options(${name} PRIVATE -fsanitize=fuzzer)
            add_dependencies(all_fuzzers ${name})
            set_target_properties(${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/fuzz)
        endforeach()
    elseif(tests AND GTest_FOUND)
        if(MODULE_GUI)
            set(windows GUI)
        endif()
        mailer_test_program(${module}_test ${windows} FOLDER mailer/${folder} SOURCES ${tests}
                            LIBRARIES ${module} ${MODULE_TEST_DEPENDS})
    endif()
endfunction()

# mailer_compile_together(VARIABLE FOLDER [file to leave alone...])
#
# Replaces the *.cpp files in the list VARIABLE by generated ones that include four of them each. They name them
# relative to mailer/, so that ccache finds them again in other clones (CMake's own unity builds use full paths).
function(mailer_compile_together variable folder)
    if(NOT MAILER_TOGETHER)
        return()
    endif()
    set(files ${${variable}})
    list(FILTER files INCLUDE REGEX "\\.cpp$")
    list(FILTER ${variable} EXCLUDE REGEX "\\.cpp$")
    foreach(file IN LISTS ARGN)
        list(REMOVE_ITEM files ${CMAKE_CURRENT_SOURCE_DIR}/${file})
        list(APPEND ${variable} ${CMAKE_CURRENT_SOURCE_DIR}/${file})
    endforeach()
    set(number 0)
    while(files)
        list(SUBLIST files 0 4 group)
        list(REMOVE_ITEM files ${group})
        set(text)
        foreach(file IN LISTS group)
            cmake_path(GET file FILENAME name)
            string(APPEND text "#include \"${folder}/${name}\"\n")
        endforeach()
        set(together ${CMAKE_CURRENT_BINARY_DIR}/together/${number}.cpp)
        file(CONFIGURE OUTPUT ${together} CONTENT "${text}" @ONLY)
        list(APPEND ${variable} ${together})
        math(EXPR number "${number} + 1")
    endwhile()
    set(${variable} ${${variable}} PARENT_SCOPE)
endfunction()

# mailer_test_program(NAME [GUI] FOLDER folder SOURCES file... LIBRARIES target...)
# FOLDER is where TestData() looks for testdata/, relative to the repository. GUI gives it an application.
function(mailer_test_program name)
    cmake_parse_arguments(TEST "GUI" "FOLDER" "SOURCES;LIBRARIES" ${ARGN})
    set(main GTest::gtest_main)
    set(windows)
    if(TEST_GUI)
        set(windows GUI)
        list(APPEND TEST_SOURCES ${PROJECT_SOURCE_DIR}/tests/support/WindowTestMain.cpp)
        set(main Qt6::Test)
    endif()
    add_executable(${name} ${TEST_SOURCES})
    target_compile_definitions(${name} PRIVATE MAILER_TEST_FOLDER="${TEST_FOLDER}")
    target_compile_options(${name} PRIVATE ${MAILER_TEST_OPTIONS})
    mailer_precompile(${name} TEST ${windows})
    target_link_libraries(${name} PRIVATE ${TEST_LIBRARIES} support GTest::gmock ${main})
    set_target_properties(${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/tests)
    add_dependencies(all_tests ${name})
    gtest_discover_tests(${name} DISCOVERY_MODE PRE_TEST DISCOVERY_TIMEOUT 60
        # One value each: this command takes no lists.
        PROPERTIES TIMEOUT 300 LABELS ${name} ENVIRONMENT MAILER_SOURCE=${PROJECT_SOURCE_DIR}
        ENVIRONMENT_MODIFICATION FONTCONFIG_FILE=set:${PROJECT_SOURCE_DIR}/tests/support/fonts.conf)
endfunction()

# Call after all modules. Defines `engine` (every module without Qt) and `windows` (every module).
function(mailer_collect_modules)
    get_property(engine_modules GLOBAL PROPERTY MAILER_ENGINE_MODULES)
    add_library(engine INTERFACE)
    target_link_libraries(engine INTERFACE ${engine_modules})
    get_property(window_modules GLOBAL PROPERTY MAILER_WINDOW_MODULES)
    add_library(windows INTERFACE)
    target_link_libraries(windows INTERFACE ${window_modules} engine)
endfunction()
