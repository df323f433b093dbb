# The tests put both towers together, as the module does; one asks a client library.
target_link_libraries(oracle_objects_tests PRIVATE oranet)
target_compile_definitions(oracle_objects_tests PRIVATE CLIENT_LIBRARY="$<TARGET_FILE:client_library>")
add_dependencies(oracle_objects_tests client_library)
