# Precompiled library headers, which about halve the time of a build. A source file still includes what it uses;
# configure with -DCMAKE_DISABLE_PRECOMPILE_HEADERS=ON to check that.

set(MAILER_STANDARD_HEADERS
    algorithm array atomic charconv chrono condition_variable cstddef cstdint cstring deque filesystem functional
    map memory mutex optional set span stop_token string string_view thread unordered_map utility variant vector)
set(MAILER_QT_HEADERS
    QApplication QCheckBox QComboBox QDialog QKeyEvent QLabel QLineEdit QMenu QPainter QPointer QPushButton QTimer
    QVBoxLayout QWidget)

# mailer_precompile(TARGET [GUI] [TEST])
#
# Lets TARGET use the shared precompiled header of its kind. The fuzz build, which uses clang, has none.
function(mailer_precompile target)
    cmake_parse_arguments(KIND "GUI;TEST" "" "" ${ARGN})
    if(NOT CMAKE_CXX_COMPILER_ID STREQUAL GNU OR CMAKE_DISABLE_PRECOMPILE_HEADERS)
        return()
    endif()
    set(holder precompiled)
    set(headers ${MAILER_STANDARD_HEADERS})
    if(KIND_GUI)
        string(APPEND holder _qt)
        list(APPEND headers ${MAILER_QT_HEADERS})
        list(APPEND libraries Qt6::Widgets)
    endif()
    if(KIND_TEST)
        string(APPEND holder _gtest)
        list(APPEND headers gtest/gtest.h gmock/gmock.h)
        list(APPEND libraries GTest::gmock)
    endif()

    if(NOT TARGET ${holder})
        file(CONFIGURE OUTPUT ${CMAKE_BINARY_DIR}/${holder}.cpp CONTENT "")
        add_library(${holder} OBJECT ${CMAKE_BINARY_DIR}/${holder}.cpp)
        target_link_libraries(${holder} PRIVATE ${libraries} Threads::Threads)
        list(TRANSFORM headers REPLACE "(.+)" "<\\1>")
        target_precompile_headers(${holder} PRIVATE ${headers})
        if(KIND_TEST)
            target_compile_options(${holder} PRIVATE ${MAILER_TEST_OPTIONS})
        endif()
    endif()
    # The header is compiled as for a library, and a program must match that.
    target_compile_options(${target} PRIVATE -fPIC)
    target_precompile_headers(${target} REUSE_FROM ${holder})
endfunction()
