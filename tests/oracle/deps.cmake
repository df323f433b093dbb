# EndToEnd.cpp puts both towers together, as the module does, with the module's transports;
# Client.cpp puts a client library between them.
target_link_libraries(oracle_tests PRIVATE oranet http tls ssh)
target_sources(oracle_tests PRIVATE ${CMAKE_SOURCE_DIR}/src/python/Transports.cpp)
target_include_directories(oracle_tests PRIVATE ${CMAKE_BINARY_DIR}/include/python)
target_compile_definitions(oracle_tests PRIVATE CLIENT_LIBRARY="$<TARGET_FILE:client_library>")
add_dependencies(oracle_tests client_library)
