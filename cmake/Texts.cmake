# Translatable texts. Each module may have a texts.tsv, from which the build generates <module>/TextNames.h.
# The tables in mailer/resources hold the texts that several modules share; core/Texts.h declares those.

set(MAILER_GENERATED ${CMAKE_BINARY_DIR}/generated)

# Generates all headers, and adds the table for run-time lookup to TARGET.
function(mailer_add_text_tables target)
    set(root ${PROJECT_SOURCE_DIR}/mailer)
    set(tables ${root}/resources/language-texts.tsv ${root}/resources/named-texts.tsv)
    list(TRANSFORM tables PREPEND "core=" OUTPUT_VARIABLE arguments)
    set(outputs ${MAILER_GENERATED}/TextTable.cpp ${MAILER_GENERATED}/core/TextNames.h)
    file(GLOB_RECURSE module_tables CONFIGURE_DEPENDS RELATIVE ${root} ${root}/*/texts.tsv)
    foreach(table IN LISTS module_tables)
        cmake_path(GET table PARENT_PATH module)
        list(APPEND tables ${root}/${table})
        list(APPEND arguments ${module}=${root}/${table})
        list(APPEND outputs ${MAILER_GENERATED}/${module}/TextNames.h)
    endforeach()
    list(REMOVE_DUPLICATES outputs)

    file(GLOB definitions CONFIGURE_DEPENDS ${root}/resources/definitions/*.def)
    list(APPEND tables ${definitions})
    list(APPEND arguments ${definitions})

    add_executable(maketexts ${root}/resources/MakeTexts.cpp)
    add_custom_command(OUTPUT ${outputs} COMMAND maketexts ${MAILER_GENERATED} ${arguments}
                       DEPENDS maketexts ${tables})
    add_custom_target(text_names DEPENDS ${outputs})
    add_dependencies(${target} text_names)
    target_sources(${target} PRIVATE ${MAILER_GENERATED}/TextTable.cpp)
    target_include_directories(${target} PUBLIC ${MAILER_GENERATED})
endfunction()
