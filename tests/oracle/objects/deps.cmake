#The tests put both towers together, as the module does.
target_link_libraries(oracle_objects_tests PRIVATE oranet)
