# EndToEnd.cpp puts both towers together, as the module does.
target_link_libraries(oracle_tests PRIVATE oranet)
