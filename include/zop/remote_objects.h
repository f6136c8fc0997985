/* remote_objects.h
 * Objects that a partner creates and calls over a connection, and calls of the partner's objects.
 *
 * The library knows no object model. The program installs a driver for each kind of object
 * (RemObjInstallDriverU); with it, every server answers the partner's requests to create an object
 * and to call its methods. A caller installs a driver too, with create_proxy, and uses a table of
 * callbacks:
 *
 *     const RemObjCallbacks *library;
 *     ZopGetDriverCallBackU(1, sizeof *library, &library);
 *     void *counter;
 *     RemObjCall *call;
 *     const RemObjValue number = REMOBJ_VALUE(ZOPTYPE_INT, sizeof step);
 *     library->create_instance(connection, u"y5com:/counter", NULL, NULL, sizeof counter,
 *                              ZOPTYPE_IUNKNOWN, message, &counter);
 *     library->call_init(connection, ZOPTYPE_IUNKNOWN, &counter, sizeof counter, REMOBJ_METHOD,
 *                        u"Add", 0, &call);
 *     library->export_param(call, REMOBJ_IN, u"Step", -1, &number, &step);
 *     library->call_send(call, &results, describe_result, NULL, 0);
 *
 * An object is also a value of any call: a pointer of ZOPTYPE_IUNKNOWN or ZOPTYPE_CORBA_OBJECT. It
 * travels as an id of 16 bytes. Each connection has a table of records that tie ids to pointers: a
 * stub for each own object that the partner knows, and a proxy for each of the partner's. A record
 * lasts until RemObjReleaseObjectU, until the partner releases it, or until the connection closes.
 * A registered server drops all records when its caller goes, which is after every call unless the
 * caller has asked for its exclusive use (ZopOpenExU in client.h).
 */
#ifndef ZOP_REMOTE_OBJECTS_H
#define ZOP_REMOTE_OBJECTS_H

#include "zop/types.h"

#ifdef __cplusplus
extern "C" {
#endif

enum {
  REMOBJ_ID_BYTES = 16,       /* an id of zeros stands for no object */
  REMOBJ_MESSAGE_UNITS = 513, /* the room of a message, with its terminator */
  REMOBJ_WORK_BYTES = 256
};

/* The library fills and uses all but the object and the driver's data. */
typedef struct RemObjRecord {
  const void* marker;
  uint8_t id[REMOBJ_ID_BYTES];
  struct ZopRot* table;
  const VEM_UC* name;
  void* object;
  uint32_t driver;
  uint32_t made_by_library;
  struct RemObjRecord* owner;
  struct RemObjRecord* first_linked;
  struct RemObjRecord* previous;
  struct RemObjRecord* next;
  void* driver_data[2]; /* and whatever the driver has allocated behind it */
} RemObjRecord;

/* ---- The parameters of a method ------------------------------------------------------------- */

/* What is called. REMOBJ_NO_REPLY may be added to each: such a call leaves with the next other. */
enum { REMOBJ_METHOD = 1, REMOBJ_GET_PROPERTY = 2, REMOBJ_SET_PROPERTY = 4, REMOBJ_NO_REPLY = 8 };

/* The direction of a parameter. The numbers 1 to 4 only travel from driver to driver; every table
 * arrives as REMOBJ_TABLE_ARRIVES. An exception has a name and no value. */
enum { REMOBJ_IN = 1, REMOBJ_OUT = 2, REMOBJ_TABLE_ARRIVES = 5, REMOBJ_EXCEPTION = 6 };

/* How a parameter that arrives is named. The index is -1 where it does not count. */
enum { REMOBJ_BY_NAME = 1, REMOBJ_BY_NAME_AND_INDEX = 2, REMOBJ_BY_INDEX = 3 };

/* What lies at a parameter's address. That of a table is its ITAB_H. */
typedef struct {
  uint32_t form;       /* 1 plain, 2 with decimals, 4 by a type handle */
  uint32_t table_mark; /* with form 4: all bits set for a table */
  ZOP_TYPEHANDLE type; /* of the value or of a line */
  uint32_t leng;       /* the same, in bytes */
  uint32_t decimals;
} RemObjValue;

/* clang-format off */
#define REMOBJ_VALUE(type, bytes) {1, 0, type, bytes, 0}
#define REMOBJ_DECIMAL(bytes, decimals) {2, 0, ZOPTYPE_BCD, bytes, decimals}
#define REMOBJ_TABLE(line_type, line_bytes) {4, 0xFFFFFFFF, line_type, line_bytes, 0}
/* clang-format on */

/* Says what an arriving parameter is and where it goes. The name is NULL with REMOBJ_BY_INDEX. For
 * REMOBJ_EXCEPTION it is the key ("SYSTEM_FAILURE" or "COMMUNICATION_FAILURE" after a failure), the
 * naming is -1, and the place takes the partner's text, padded with blanks.
 * Answers     0; anything else drops the value. An exception that is dropped closes the connection.
 */
typedef int32_t (*RemObjDescribe)(void* method_data, uint32_t direction, const VEM_UC* name,
                                  int32_t index, int32_t naming, RemObjValue* value,
                                  void** address);
/* Is told that the parameter has been stored. */
typedef void (*RemObjDone)(void* method_data, const RemObjValue* value);

/* Sends a result of the method that is being served; as export_param below. Any other context than
 * the one that came with it is a runtime error. */
typedef ZOP_RC (*RemObjReturn)(void* context, uint32_t direction, const VEM_UC* name, int32_t index,
                               const RemObjValue* value, const void* address);

/* ---- Drivers ---------------------------------------------------------------------------------
 * A driver needs connect and disconnect; create_by_name if partners are to create objects;
 * method_init, describe and method_call if they are to call them; and create_proxy with free_record
 * if this side is to use the partner's. The rest may be NULL. Each function runs in the thread that
 * uses the connection, and answers 0 for success; other threads may use that meanwhile, or close it.
 * Only create_by_name and method_call may call over the connection, and method_call only for a
 * caller that awaits its reply: all others run amid a message, and their calls answer ZOP_FAILURE.
 */
typedef struct {
  uint32_t version; /* 1 */
  uint32_t size;    /* sizeof(RemObjDriver) */

  /* A record of zeros, which may be longer; and the end of one that the driver has made. */
  RemObjRecord* (*allocate_record)(void);
  void (*free_record)(RemObjRecord* record);

  /* Runs once before any record is freed: also a proxy's, and one without an object. It waits
   * until the methods that the connection is serving have returned. */
  int32_t (*disconnect)(RemObjRecord* record);
  /* Runs for a new stub, and again whenever a known object is sent. */
  int32_t (*connect)(RemObjRecord* record);

  /* Makes a record of zeros whose object, a pointer that no other record has, stands for one of
   * the partner's. Without this function the partner's objects arrive as NULL. */
  int32_t (*create_proxy)(uint32_t zero, ZOP_HANDLE connection, RemObjRecord** record);
  /* Puts a new object into the record, or a reason into the message. Any partner may ask, with
   * y5com://host/path (ZOPTYPE_IUNKNOWN), y5corba://host/path, or a bare path (ZOPTYPE_IUNKNOWN).
   * Host and interface may be NULL. */
  int32_t (*create_by_name)(const VEM_UC* path, const VEM_UC* host, const VEM_UC* interface_id,
                            VEM_UC message[REMOBJ_MESSAGE_UNITS], RemObjRecord* record);
  /* Stores an object that has arrived; NULL copies the pointer. The partner may release the record
   * at any time, so this is the place to take a reference. A failure is a runtime error. */
  int32_t (*convert)(void* target, uint32_t target_bytes, void* object);

  /* A call arrives: method_init, then describe and parameter_done for each parameter, then
   * method_call. The partner chooses the record, which may be a proxy or have no object. A failure
   * ends the connection, perhaps before method_call: let disconnect free what is left. */
  int32_t (*method_init)(ZOP_HANDLE connection, RemObjRecord* self, uint32_t kind,
                         const VEM_UC* name, uint32_t name_units, void** method_data);
  RemObjDescribe describe;
  /* The work area of REMOBJ_WORK_BYTES and the result are the driver's for this call. */
  int32_t (*method_call)(void* method_data, void* context, RemObjReturn send_result, void* work,
                         int32_t* result);
  RemObjDone parameter_done;
} RemObjDriver;

/* Installs a copy of a driver, in place of an earlier one, before any connection needs it.
 * Takes       the ZOPTYPE_ of its objects. A number above 30, another version and a smaller size
 *             are ignored. */
ZOP_API void RemObjInstallDriverU(uint32_t type, const RemObjDriver* driver);

/* ---- What the library does for a driver ----------------------------------------------------- */

/* The connection's one method call that is being made. It is gone after any failure or close, and
 * then answers ZOP_FAILURE. */
typedef struct RemObjCall RemObjCall;

typedef struct {
  /* A line in dev_zop.trc; and one in the trace, while all connections are traced, with every
   * PASSWD= masked. The source is a file's name. In the format, %s takes VEM_UC. */
  void (*error)(const VEM_UC* key, const VEM_UC* source, int32_t line, const VEM_UC* format, ...);
  void (*trace)(const VEM_UC* source, int32_t line, const VEM_UC* format, ...);

  /* Lets the partner create an object, and stores its proxy.
   * Takes       NULL for no interface, an id of the partner's choice, no message, or no proxy.
   * Answers     ZOP_OK; ZOP_FAILURE: only the message says why; else as ZopCallReceiveU. */
  ZOP_RC(*create_instance)
  (ZOP_HANDLE connection, const VEM_UC* class_name, const VEM_UC* interface_id, const uint8_t* id,
   uint32_t object_bytes, uint32_t object_type, VEM_UC* message, void* object);

  /* Switches the trace of all connections: 0 off, 1 on. */
  void (*set_trace)(int32_t level);

  /* Begins a call. It must be sent, or the connection closed: until then others are refused.
   * Takes       the place of the object's pointer, or that of its id as ZOPTYPE_WIRE_OBJECT.
   * Answers     ZOP_OK; ZOP_CALL_NOT_SUPPORTED for an unknown kind; ZOP_INVALID_PARAMETER;
   *             ZOP_FAILURE for an unknown connection; or why writing has failed, which here and
   *             in the next two closes the connection. */
  ZOP_RC(*call_init)
  (ZOP_HANDLE connection, uint32_t self_type, const void* self, uint32_t self_bytes, uint32_t kind,
   const VEM_UC* method, uint32_t method_number, RemObjCall** call);
  /* Adds a parameter. Without a name it is known by its index. */
  ZOP_RC(*export_param)
  (RemObjCall* call, uint32_t direction, const VEM_UC* name, int32_t index,
   const RemObjValue* value, const void* address);
  /* Sends the call and, unless no_receive is set, goes on as receive. */
  ZOP_RC(*call_send)
  (RemObjCall* call, void* method_data, RemObjDescribe describe, RemObjDone done,
   int32_t no_receive);
  /* Waits for the reply, and serves the partner's calls back meanwhile.
   * Answers     ZOP_OK; ZOP_EXCEPTION; ZOP_NOT_FOUND when a call back is for no installed function:
   *             serve it (ZopGetNameU) and receive again; ZOP_FAILURE when no call awaits a reply;
   *             else the connection is closed. */
  ZOP_RC (*receive)(RemObjCall* call, void* method_data, RemObjDescribe describe, RemObjDone done);
} RemObjCallbacks;

/* Hands out the callbacks, which stay valid.
 * Takes       1 and sizeof(RemObjCallbacks). Another kind or a larger size gives NULL. */
ZOP_API void ZopGetDriverCallBackU(uint32_t kind, uint32_t size, const RemObjCallbacks** callbacks);

/* ---- A connection's records ----------------------------------------------------------------- */

/* Offers an object to the partner.
 * Takes       its ZOPTYPE_; its id, or NULL for a new one; and a flag of 0.
 * Answers     ZOP_OK; ZOP_FAILURE, also when the id or the object is known already;
 *             ZOP_CALL_NOT_SUPPORTED for a flag of 1. */
ZOP_API ZOP_RC RemObjRegisterObjectU(ZOP_HANDLE connection, void* object, uint32_t type,
                                     const uint8_t* id, uint32_t flag);

/* Finds the object behind an id.
 * Answers     ZOP_OK, or ZOP_FAILURE when the connection knows none of that type. */
ZOP_API ZOP_RC RemObjGetObjectU(ZOP_HANDLE connection, const uint8_t id[REMOBJ_ID_BYTES],
                                uint32_t type, void** object);

/* Drops a record, with those that hang from it. The partner is not told.
 * Answers     0, also for an unknown connection; 2 for an unknown id; 5 when ZOP_OWNER_CHECK keeps
 *             this thread from the connection, for which the two above answer ZOP_FAILURE. */
ZOP_API int32_t RemObjReleaseObjectU(ZOP_HANDLE connection, const uint8_t id[REMOBJ_ID_BYTES]);

static_assert(sizeof(RemObjRecord) == 104 && sizeof(RemObjDriver) == 96 &&
                  sizeof(RemObjCallbacks) == 64,
              "records must not be packed");

#ifdef __cplusplus
}
#endif

#endif
