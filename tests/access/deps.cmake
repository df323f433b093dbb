# The tests drive the frame with a small driver over SQLite.
find_package(SQLite3 REQUIRED)
target_link_libraries(access_tests PRIVATE SQLite::SQLite3)
