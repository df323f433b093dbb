# EndToEnd.cpp puts both towers together, as the module does; Client.cpp puts a client library
# between them.
target_link_libraries(oracle_tests PRIVATE oranet)
target_compile_definitions(oracle_tests PRIVATE CLIENT_LIBRARY="$<TARGET_FILE:client_library>")
