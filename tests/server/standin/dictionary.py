"""The data dictionary and other views that the server itself answers.

A view is a function that gives rows; its columns stand in its declaration.
Text columns are named plainly, others with their kind: "POSITION:number".
"""

from . import values, zones
from .errors import OraError
from .objects import BUILT_IN
from .sqltypes import DATE, NUMBER, RAW, Type, WIRE

VIEWS = {}


def view(names, columns):
    """Declares views, each also under its USER_ name when it begins with ALL_."""
    parts = [column.partition(":") for column in columns.split()]
    types = {name: {"number": NUMBER, "date": DATE, "raw": RAW}.get(kind, Type("text", 4000 if kind == "long" else 128))
             for name, _, kind in parts}

    def declare(rows):
        for name in names.split():
            VIEWS[name] = types, rows
            if name.startswith("ALL_"):
                VIEWS["USER_" + name[4:]] = VIEWS["DBA_" + name[4:]] = types, rows
        return rows
    return declare


def images(types, row):
    """A row of Python values as the data store keeps it."""
    return [value if value is None or isinstance(value, (str, bytes)) else
            values.number(value) if type.kind == "number" else values.date(value)
            for type, value in zip(types.values(), row, strict=True)]


def tables(session):
    return [(found, found.definition) for found in session.catalog.objects.values() if found.kind == "TABLE"]


@view("DUAL", "DUMMY")
def dual(_session):
    return [("X",)]


@view("ALL_OBJECTS", "OWNER OBJECT_NAME OBJECT_ID:number OBJECT_TYPE CREATED:date LAST_DDL_TIME:date STATUS")
def all_objects(session):
    return [(session.user, name, found.number, found.kind, found.created, found.created, "VALID")
            for name, found in session.catalog.objects.items()] + \
        [(session.user, index.name, 0, "INDEX", None, None, "VALID") for index in session.catalog.indexes.values()]


@view("ALL_TABLES", "OWNER TABLE_NAME TABLESPACE_NAME STATUS TEMPORARY")
def all_tables(session):
    return [(session.user, table.name, "USERS", "VALID", "NY"[table.temporary]) for _, table in tables(session)]


@view("ALL_VIEWS", "OWNER VIEW_NAME TEXT:long")
def all_views(session):
    return [(session.user, name, found.definition.text) for name, found in session.catalog.objects.items()
            if found.kind == "VIEW"]


@view("ALL_TAB_COLUMNS ALL_TAB_COLS", "OWNER TABLE_NAME COLUMN_NAME DATA_TYPE DATA_TYPE_MOD DATA_TYPE_OWNER "
      "DATA_LENGTH:number DATA_PRECISION:number DATA_SCALE:number NULLABLE COLUMN_ID:number DATA_DEFAULT:long "
      "CHAR_LENGTH:number CHAR_USED")
def all_tab_columns(session):
    rows = []
    for _, table in tables(session):
        for place, column in enumerate(table.columns.values(), 1):
            type = column.type
            number = type.kind == "number"
            rows.append((session.user, table.name, column.name, type_name(type), None, None, type.column("").size,
                         type.precision or None if number else None,
                         type.scale if type.scale != -127 else None, "NY"[column.nullable], place,
                         column.default or None, type.size if type.kind == "text" else 0,
                         "BC"[type.chars or type.national] if type.kind == "text" else None))
    return rows


def type_name(type):
    if type.kind == "text":
        return "N" * type.national + ("CHAR" if type.fixed else "VARCHAR2")
    names = {"timestamp": f"TIMESTAMP({type.scale})", "timestamp_tz": f"TIMESTAMP({type.scale}) WITH TIME ZONE",
             "timestamp_ltz": f"TIMESTAMP({type.scale}) WITH LOCAL TIME ZONE", "long_raw": "LONG RAW",
             "interval_ym": f"INTERVAL YEAR({type.precision}) TO MONTH", "float": "BINARY_FLOAT",
             "interval_ds": f"INTERVAL DAY({type.precision}) TO SECOND({type.scale})", "double": "BINARY_DOUBLE",
             "clob": "N" * type.national + "CLOB", "cursor": "REF CURSOR", "bool": "PL/SQL BOOLEAN"}
    return names.get(type.kind, type.kind.upper())


@view("ALL_CONSTRAINTS", "OWNER CONSTRAINT_NAME CONSTRAINT_TYPE TABLE_NAME R_OWNER R_CONSTRAINT_NAME STATUS "
      "INDEX_OWNER INDEX_NAME")
def all_constraints(session):
    rows = []
    for each in session.catalog.constraints.values():
        referred = next((other.name for other in session.catalog.constraints.values()
                         if other.table == each.refers and other.kind in "PU"), None) if each.refers else None
        index = each.name if each.kind in "PU" else None
        rows.append((session.user, each.name, each.kind, each.table, session.user if referred else None, referred,
                     "ENABLED", session.user if index else None, index))
    return rows


@view("ALL_CONS_COLUMNS", "OWNER CONSTRAINT_NAME TABLE_NAME COLUMN_NAME POSITION:number")
def all_cons_columns(session):
    return [(session.user, each.name, each.table, column, place)
            for each in session.catalog.constraints.values() for place, column in enumerate(each.columns, 1)]


@view("ALL_INDEXES", "OWNER INDEX_NAME INDEX_TYPE TABLE_OWNER TABLE_NAME UNIQUENESS STATUS")
def all_indexes(session):
    return [(session.user, index.name, "NORMAL", session.user, index.table, "UNIQUE" if index.unique else "NONUNIQUE",
             "VALID") for index in session.catalog.indexes.values()]


@view("ALL_IND_COLUMNS", "INDEX_OWNER INDEX_NAME TABLE_OWNER TABLE_NAME COLUMN_NAME COLUMN_POSITION:number DESCEND")
def all_ind_columns(session):
    return [(session.user, index.name, session.user, index.table, column, place, "ASC")
            for index in session.catalog.indexes.values() for place, column in enumerate(index.columns, 1)]


@view("ALL_SEQUENCES", "SEQUENCE_OWNER SEQUENCE_NAME INCREMENT_BY:number LAST_NUMBER:number")
def all_sequences(session):
    return [(session.user, name, found.definition.step, found.definition.value)
            for name, found in session.catalog.objects.items() if found.kind == "SEQUENCE"]


@view("ALL_SYNONYMS", "OWNER SYNONYM_NAME TABLE_OWNER TABLE_NAME DB_LINK")
def all_synonyms(session):
    return [(session.user, name, session.user, found.definition.target, None)
            for name, found in session.catalog.objects.items() if found.kind == "SYNONYM"]


@view("ALL_ARGUMENTS", "OWNER OBJECT_NAME PACKAGE_NAME ARGUMENT_NAME POSITION:number SEQUENCE:number "
      "DATA_LEVEL:number DATA_TYPE IN_OUT DATA_LENGTH:number DATA_PRECISION:number DATA_SCALE:number TYPE_OWNER "
      "TYPE_NAME TYPE_SUBNAME TYPE_LINK OVERLOAD")
def all_arguments(session):
    rows = []
    for package, routine in session.routines():
        arguments = [(None, 0, "OUT", routine.result)] if routine.result else []
        arguments += [(each.name, place, each.direction, each.type) for place, each in enumerate(routine.parameters, 1)]
        for name, place, direction, type in arguments:
            rows.append((session.user, routine.name, package, name, place, place + 1, 0, type_name(type),
                         direction.replace("IN OUT", "IN/OUT"), WIRE[type.kind][1], None, None, None, None, None, None,
                         None))
    return rows


@view("ALL_USERS", "USERNAME USER_ID:number CREATED:date")
def all_users(session):
    return [(session.user, 101, None), ("SYS", 0, None)]


@view("ALL_DB_LINKS", "OWNER DB_LINK USERNAME")
def nothing(_session):
    return []


def object_types(session):
    """All types with their owners."""
    return [("SYS", each) for each in BUILT_IN.values()] + \
        [(session.user, found.definition) for found in session.catalog.objects.values() if found.kind == "TYPE"]


def owner(session, type):
    """Owner and name of a structured type, or the name of any other."""
    if not type.name:
        return None, type_name(type)
    return "SYS" if type.name in BUILT_IN else session.user, type.name


@view("ALL_TYPES", "OWNER TYPE_NAME TYPE_OID:raw TYPECODE ATTRIBUTES:number FINAL SUPERTYPE_OWNER SUPERTYPE_NAME")
def all_types(session):
    return [(user, each.name, each.oid, "OBJECT" if each.kind == "object" else "COLLECTION", len(each.attributes),
             "YES" if each.final else "NO", session.user if each.parent else None, each.parent or None)
            for user, each in object_types(session)]


@view("ALL_TYPE_ATTRS", "OWNER TYPE_NAME ATTR_NAME ATTR_TYPE_OWNER ATTR_TYPE_NAME CHARACTER_SET_NAME ATTR_NO:number")
def all_type_attrs(session):
    return [(user, each.name, attribute.name, *owner(session, attribute.type),
             "NCHAR_CS" if attribute.type.national else "CHAR_CS" if attribute.type.kind in ("text", "clob") else None,
             place)
            for user, each in object_types(session) if each.kind == "object"
            for place, attribute in enumerate(each.attributes, 1)]


@view("ALL_COLL_TYPES", "OWNER TYPE_NAME COLL_TYPE UPPER_BOUND:number ELEM_TYPE_OWNER ELEM_TYPE_NAME")
def all_coll_types(session):
    return [(user, each.name, "VARYING ARRAY" if each.kind == "varray" else "TABLE", each.limit or None,
             *owner(session, each.attributes[0].type))
            for user, each in object_types(session) if each.kind in ("varray", "table")]


@view("NLS_SESSION_PARAMETERS NLS_DATABASE_PARAMETERS NLS_INSTANCE_PARAMETERS V$NLS_PARAMETERS", "PARAMETER VALUE")
def nls_parameters(session):
    return list(session.nls.items()) + [("NLS_CHARACTERSET", session.own.name), ("NLS_NCHAR_CHARACTERSET", "AL16UTF16")]


@view("PRODUCT_COMPONENT_VERSION", "PRODUCT VERSION STATUS")
def product_component_version(session):
    banner = session.banner
    return [(banner.split(" Release")[0] + " ", banner.split("Release ")[1].split()[0], "Production")]


@view("V$VERSION", "BANNER BANNER_FULL CON_ID:number")
def v_version(session):
    return [(session.banner, session.banner, 0)]


@view("V$SESSION V$SESSION_CONNECT_INFO", "SID:number SERIAL#:number USERNAME CLIENT_CHARSET CLIENT_IDENTIFIER "
      "MODULE STATUS")
def v_session(session):
    return [(session.sid, 1, session.user, "AL32UTF8", session.client_identifier, session.module, "ACTIVE")]


@view("V$TIMEZONE_NAMES", "TZNAME TZABBREV")
def timezone_names(session):
    if not session.tells_regions:
        raise OraError(942)
    return [(name, abbreviation) for name in sorted(zones.TOLD) for abbreviation in ("LMT", "STD")]


@view("STANDIN", "ROUND_TRIPS:number SESSIONS:number INSERTED:number LONG_VALUES:number")
def standin(session):
    """What tests want to know: replies sent on this connection, connections open, rows given to BENCH_SINK,
    bind values of this connection that were taken for long ones."""
    return [(session.round_trips(), session.database.sessions, session.database.sunk, session.long_values)]
