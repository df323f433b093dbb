"""A database that speaks the server's side of the protocol, for tests and measurements.

What a client sends passes through these modules, from the outside in:

    session      one connection: listener, negotiation, logon, calls
      packets, marshal, messages, services, faults    packets, typed values, layouts, sealing, misbehaviour
    statements   execute, fetch and describe calls and their cursors
      rows, lobcalls, describe, bench
    engine       runs statements on SQLite, which keeps values as the wire has them
      queries, expressions, lexer, ddl                translate SQL
      plsql, routines, signals                        PL/SQL and the packages of the server
      functions, conversions, formats, values         SQL functions on value images
      catalog, dictionary, lobs                       objects, the views that show them, large objects
      objects                                         object types and the images of their values

Not there: distributed transactions. One session changes data at a time; others wait.
"""
