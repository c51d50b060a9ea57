# mailer_room([WINDOWS] [DEPENDS room...] [LIBRARIES target...] [TEST_DEPENDS room...])
#
# Makes the folder it is called in a room of the house: a static library of all its *.cpp files, one test
# program of its *_test.cpp files, and one fuzz target for each *_fuzz.cpp file. DEPENDS names rooms by their
# folder below mailer/ (message/rfc822), LIBRARIES anything else, TEST_DEPENDS rooms that only the tests use.
# WINDOWS rooms get Qt; no other room does.
function(mailer_room)
    cmake_parse_arguments(ROOM "WINDOWS" "" "DEPENDS;LIBRARIES;TEST_DEPENDS" ${ARGN})
    if(ROOM_WINDOWS AND NOT MAILER_WINDOWS)
        return()
    endif()
    cmake_path(RELATIVE_PATH CMAKE_CURRENT_SOURCE_DIR BASE_DIRECTORY ${PROJECT_SOURCE_DIR}/mailer
               OUTPUT_VARIABLE folder)
    string(REPLACE "/" "_" room ${folder})
    list(TRANSFORM ROOM_DEPENDS REPLACE "/" "_")
    list(TRANSFORM ROOM_TEST_DEPENDS REPLACE "/" "_")

    file(GLOB sources CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/*.cpp ${CMAKE_CURRENT_SOURCE_DIR}/*.h)
    set(tests ${sources})
    list(FILTER tests INCLUDE REGEX "_test\\.cpp$")
    set(fuzzers ${sources})
    list(FILTER fuzzers INCLUDE REGEX "_fuzz\\.cpp$")
    list(FILTER sources EXCLUDE REGEX "_(test|fuzz)\\.cpp$")

    add_library(${room} STATIC ${sources})
    set_target_properties(${room} PROPERTIES LINKER_LANGUAGE CXX)
    target_include_directories(${room} PUBLIC ${PROJECT_SOURCE_DIR}/mailer)
    target_link_libraries(${room} PUBLIC ${ROOM_DEPENDS} ${ROOM_LIBRARIES} Threads::Threads)
    if(ROOM_WINDOWS)
        set_target_properties(${room} PROPERTIES AUTOMOC ON)
        target_link_libraries(${room} PUBLIC Qt6::Widgets)
        set_property(GLOBAL APPEND PROPERTY MAILER_WINDOW_ROOMS ${room})
    else()
        set_property(GLOBAL APPEND PROPERTY MAILER_ENGINE_ROOMS ${room})
    endif()

    if(MAILER_FUZZ)
        foreach(fuzzer IN LISTS fuzzers)
            cmake_path(GET fuzzer STEM name)
            add_executable(${name} ${fuzzer})
            target_link_libraries(${name} PRIVATE ${room})
            target_link_options(${name} PRIVATE -fsanitize=fuzzer)
            set_target_properties(${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/fuzz)
        endforeach()
    elseif(tests AND GTest_FOUND)
        if(ROOM_WINDOWS)
            set(windows WINDOWS)
        endif()
        mailer_test_program(${room}_test ${windows} FOLDER mailer/${folder} SOURCES ${tests}
                            LIBRARIES ${room} ${ROOM_TEST_DEPENDS})
    endif()
endfunction()

# mailer_test_program(NAME [WINDOWS] FOLDER folder SOURCES file... LIBRARIES target...)
# FOLDER is where TestData() looks for testdata/, relative to the repository. WINDOWS gives it an application.
function(mailer_test_program name)
    cmake_parse_arguments(TEST "WINDOWS" "FOLDER" "SOURCES;LIBRARIES" ${ARGN})
    set(main GTest::gtest_main)
    if(TEST_WINDOWS)
        list(APPEND TEST_SOURCES ${PROJECT_SOURCE_DIR}/tests/support/WindowTestMain.cpp)
        set(main Qt6::Test)
    endif()
    add_executable(${name} ${TEST_SOURCES})
    target_compile_definitions(${name} PRIVATE MAILER_TEST_FOLDER="${TEST_FOLDER}")
    target_link_libraries(${name} PRIVATE ${TEST_LIBRARIES} GTest::gmock ${main})
    set_target_properties(${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/tests)
    gtest_discover_tests(${name} DISCOVERY_MODE PRE_TEST DISCOVERY_TIMEOUT 60
        PROPERTIES TIMEOUT 300 ENVIRONMENT "MAILER_SOURCE=${PROJECT_SOURCE_DIR};QT_QPA_PLATFORM=offscreen")
endfunction()

# After all rooms: `engine` stands for every room without windows, `windows` for all of them.
function(mailer_collect_rooms)
    get_property(engine_rooms GLOBAL PROPERTY MAILER_ENGINE_ROOMS)
    add_library(engine INTERFACE)
    target_link_libraries(engine INTERFACE ${engine_rooms})
    get_property(window_rooms GLOBAL PROPERTY MAILER_WINDOW_ROOMS)
    add_library(windows INTERFACE)
    target_link_libraries(windows INTERFACE ${window_rooms} engine)
endfunction()
