/* com.h
 * For C++ programs that are built of components: tables and structures as objects, and serving over
 * a channel of the program. C, and C++ before C++17, see nothing of this header.
 *
 *     using namespace zop_com;
 *     IVEMzop* table;
 *     ZopCreateItabObjU(CLSID_CVEMzopITab, nullptr, 0, IID_IVEMzop, (void**)&table);
 *     table->Create(u"NAMES", ZOPTYPE_CHAR, 30);
 *     table->AppLine(6, u"Ada");
 *     table->Release();
 *
 * An interface that is handed out comes with a reference, which the caller gives back by Release.
 * Texts and arrays that are handed out are freed by free(). The order of the functions is part of
 * each interface.
 */
#ifndef ZOP_COM_H
#define ZOP_COM_H

#include "zop/errors.h"

#if defined(__cplusplus) && __cplusplus >= 201703L

#include <cstring>

namespace zop_com {

/* ---- What all objects share ----------------------------------------------------------------- */

struct GUID {
  uint32_t data1;
  uint16_t data2, data3;
  uint8_t data4[8];
  bool operator==(const GUID& other) const { return std::memcmp(this, &other, sizeof other) == 0; }
  bool operator!=(const GUID& other) const { return !(*this == other); }
};

using HRESULT = int32_t; /* below 0: a failure */
enum : HRESULT {
  S_OK = 0,
  E_NOTIMPL = HRESULT(0x80004001),
  E_NOINTERFACE = HRESULT(0x80004002),
  E_POINTER = HRESULT(0x80004003),    /* a pointer that is needed is null */
  E_FAIL = HRESULT(0x80004005),       /* no such line, or the table cannot grow */
  E_UNEXPECTED = HRESULT(0x8000FFFF), /* the object has a table already */
  E_OUTOFMEMORY = HRESULT(0x8007000E),
  E_INVALIDARG = HRESULT(0x80070057),
  OLE_E_NOTRUNNING = HRESULT(0x80040007), /* no table yet, or the description is still open */
  REGDB_E_CLASSNOTREG = HRESULT(0x80040154),
  DB_E_NOTSUPPORTED = HRESULT(0x80040E53),
  E_VEMZOP_INVALID_TYPE = HRESULT(0x800A03E9),
  E_VEMZOP_NO_SUCH_FIELD = HRESULT(0x800A03EA),
  E_VEMZOP_LOCKED = HRESULT(0x800A03EB),
  E_VEMZOP_NOT_FLAT = HRESULT(0x800A03ED),
  E_VEMZOP_VIEW_TOO_LONG = HRESULT(0x800A03EE)
};

/* The last Release deletes the object. Both counting functions answer the new count. */
struct IUnknown {
  virtual HRESULT QueryInterface(const GUID& interface_id, void** object) = 0;
  virtual uint32_t AddRef() = 0;
  virtual uint32_t Release() = 0;

 protected:
  ~IUnknown() = default; /* a virtual one would shift all functions */
};

/* clang-format off */
inline constexpr GUID
  CLSID_CVEMzopITab             = {0xA9B3F047, 0x1E6D, 0x4A28, {0x9C, 0x75, 0x0D, 0x4E, 0x83, 0xB2, 0xF6, 0x1A}},
  CLSID_CVEMzopStructDescImpl   = {0x6F2D9E89, 0x04C3, 0x47B5, {0x8E, 0x1A, 0xC9, 0x3F, 0x57, 0xA2, 0x0D, 0x64}},
  IID_IUnknown                  = {0x00000000, 0x0000, 0x0000, {0xC0, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x46}},
  IID_IVEMzopStructDesc         = {0x6F2D9E85, 0x04C3, 0x47B5, {0x8E, 0x1A, 0xC9, 0x3F, 0x57, 0xA2, 0x0D, 0x64}},
  IID_IVEMzopStructDescHandle   = {0x9D0B7E63, 0x5A3C, 0x4F82, {0xB6, 0xE4, 0x38, 0xA1, 0xC2, 0x5F, 0x7D, 0x90}},
  IID_IVEMzopStructDescInternal = {0x8E44A0D2, 0x62B7, 0x4F19, {0xB3, 0xC2, 0x71, 0xA9, 0x5D, 0x0E, 0x6F, 0x10}},
  IID_IVEMzop                   = {0x6F2D9E81, 0x04C3, 0x47B5, {0x8E, 0x1A, 0xC9, 0x3F, 0x57, 0xA2, 0x0D, 0x64}},
  IID_IVEMzopITabRaw            = {0x5B1E0C27, 0x3F4A, 0x4C8D, {0x9A, 0x61, 0x2E, 0x7D, 0x40, 0xB1, 0xC3, 0x05}},
  IID_IVEMzopITabAttach         = {0x9D0B7E61, 0x5A3C, 0x4F82, {0xB6, 0xE4, 0x38, 0xA1, 0xC2, 0x5F, 0x7D, 0x90}},
  IID_IVEMzopITabInternal       = {0x8E44A0D1, 0x62B7, 0x4F19, {0xB3, 0xC2, 0x71, 0xA9, 0x5D, 0x0E, 0x6F, 0x10}},
  IID_IVEMzopChannel            = {0x2E86C4A3, 0xB0F7, 0x4D19, {0x8A, 0x52, 0xF6, 0x1C, 0x97, 0xE3, 0xD0, 0x84}},
  IID_IVEMzopChannelCallback    = {0xC07F13B5, 0x9D28, 0x4E63, {0xA0, 0xF4, 0x5B, 0x8E, 0x26, 0xD1, 0xC9, 0x47}};
/* clang-format on */

/* ---- Structures: the class CVEMzopStructDescImpl -------------------------------------------- */

struct IVEMzopStructDesc;

/* A field's type is this, or ZOPTYPE_CHAR, DATE, BCD, TIME, BYTE, NUM, FLOAT, INT, INT2, INT1,
 * WIDE_2, WSTRING or PADDING. */
enum : uint32_t { kNestedStructure = 33 };

struct FieldDescription {
  const VEM_UC* name;
  uint32_t type;
  uint32_t length; /* in bytes, not 0 */
  uint32_t decimals;
  IVEMzopStructDesc* nested; /* for kNestedStructure, else null; it gets locked */
};

struct FieldRecord {
  uint32_t name_position; /* in units, within the names that come with it */
  uint32_t type, length, decimals;
  IVEMzopStructDesc* nested;
  uint32_t offset;
};

/* Fields are added until Lock, and lie where a C compiler puts them. Any thread may call. */
struct IVEMzopStructDesc : IUnknown {
  /* The fields in front of one that is refused stay. */
  virtual HRESULT AddFields(uint32_t count, const FieldDescription* fields) = 0;
  virtual HRESULT AddField(const VEM_UC* name, uint32_t type, uint32_t length, uint32_t decimals,
                           IVEMzopStructDesc* nested) = 0;
  /* The index counts from 0, and the name is cut to its room. The last two may be null. */
  virtual HRESULT GetField(uint32_t index, VEM_UC* name, uint32_t name_units, uint32_t* type,
                           uint32_t* length, uint32_t* decimals, uint32_t* offset,
                           IVEMzopStructDesc** nested) = 0;
  /* The caller frees both arrays, and releases each nested description. */
  virtual HRESULT GetFields(uint32_t* count, FieldRecord** fields, VEM_UC** names,
                            uint32_t* name_units) = 0;
  /* Blanks, zero digits and zeros, as each type has them. Nested structures become zero bytes. */
  virtual HRESULT InitLine(void* line, uint32_t length) = 0;
  virtual HRESULT Lock() = 0;
  virtual HRESULT SetName(const VEM_UC* name) = 0;
  virtual HRESULT GetName(VEM_UC** name) = 0;
  virtual HRESULT GetFieldCount(uint32_t* count) = 0;
  virtual HRESULT GetLength(uint32_t* length) = 0;
  virtual HRESULT GetAlignment(uint32_t* alignment) = 0;
  virtual HRESULT IsFlat(uint32_t* flat) = 0; /* only characters and padding */
  virtual HRESULT IsLocked(uint32_t* locked) = 0;
  virtual HRESULT HasStructures(uint32_t* has_structures) = 0;
  /* It is set once: by the first, or by the second, which then makes one. */
  virtual HRESULT SetTypeId(const GUID* id) = 0;
  virtual HRESULT GetTypeId(GUID* id) = 0;
};

struct IVEMzopStructDescHandle : IUnknown {
  /* The type of a locked description for calls. E_FAIL: ZopInstallStructureU refuses it. */
  virtual HRESULT GetTypeHandle(ZOP_TYPEHANDLE* type) = 0;
  virtual HRESULT Reserved() = 0; /* E_NOTIMPL */
};

struct IVEMzopStructDescInternal : IUnknown {
  virtual HRESULT GetTypeHandle(ZOP_TYPEHANDLE* type) = 0;
};

/* ---- Tables: the class CVEMzopITab ---------------------------------------------------------- */

/* Lines count from 1. Threads may share the functions from GetLine to Fill, and no others. */
struct IVEMzop : IUnknown {
  /* Lines of count values of a type from ZOPTYPE_CHAR to ZOPTYPE_INT1; or of a structure, whose
   * description gets locked. */
  virtual HRESULT Create(const VEM_UC* name, uint32_t type, uint32_t count) = 0;
  virtual HRESULT CreateStructured(const VEM_UC* name, IUnknown* description) = 0;
  /* At most length bytes are copied. The rest of the line becomes zeros in PutLine, and as by
   * InitLine in the two that follow, whose data may be null. */
  virtual HRESULT GetLine(uint32_t line, uint32_t length, void* buffer) = 0;
  virtual HRESULT PutLine(uint32_t line, uint32_t length, const void* data) = 0;
  virtual HRESULT InsLine(uint32_t line, uint32_t length, const void* data) = 0;
  virtual HRESULT AppLine(uint32_t length, const void* data) = 0;
  virtual HRESULT DelLine(uint32_t line) = 0;
  virtual HRESULT Free() = 0; /* all lines */
  virtual HRESULT Fill(uint32_t* lines) = 0;
  virtual HRESULT Leng(uint32_t* line_bytes) = 0;
  virtual HRESULT GetName(VEM_UC** name) = 0;
  virtual HRESULT GetStructDesc(IVEMzopStructDesc** description) = 0;
  /* A second description for lines of characters, which the object only keeps. */
  virtual HRESULT SetViewDesc(IUnknown* description) = 0;
  virtual HRESULT GetViewDesc(IVEMzopStructDesc** description) = 0;
  /* The only kind is 0, and all that is told of a table is 0. */
  virtual HRESULT CreateStructuredEx(const VEM_UC* name, IUnknown* description, uint32_t kind) = 0;
  virtual HRESULT GetTableInfo(uint32_t* first, uint32_t* second, uint32_t* third,
                               uint64_t* fourth) = 0;
};

/* Lines by their addresses, as in tables.h. New lines are as by InitLine. */
struct IVEMzopITabRaw : IUnknown {
  virtual HRESULT GetLine(uint32_t line, void** address) = 0;
  virtual HRESULT CpyLine(uint32_t line, void* buffer) = 0;
  virtual HRESULT PutLine(uint32_t line, const void* data) = 0;
  virtual HRESULT InsLine(uint32_t line, void** address) = 0;
  virtual HRESULT AppLine(void** address) = 0;
  virtual HRESULT DelLine(uint32_t line) = 0;
  virtual HRESULT GupLine(uint32_t line, void** address) = 0;
  virtual HRESULT Free() = 0;
  virtual HRESULT Fill(uint32_t* lines) = 0;
  virtual HRESULT Leng(uint32_t* line_bytes) = 0;
};

/* The object deletes its table with itself, also one that was attached; after Detach the caller
 * does. Attach takes a description no longer than the lines, or null for the object's last one. */
struct IVEMzopITabAttach : IUnknown {
  virtual HRESULT GetTable(ITAB_H* table) = 0;
  virtual HRESULT Attach(ITAB_H table, IVEMzopStructDesc* description) = 0;
  virtual HRESULT Detach(ITAB_H* table) = 0;
};

struct IVEMzopITabInternal : IUnknown {
  virtual HRESULT GetTable(ITAB_H* table) = 0;
  virtual HRESULT Attach(ITAB_H table, IVEMzopStructDesc* description) = 0; /* null detaches */
  virtual HRESULT SetTrace(int32_t level) = 0; /* as ZopSetTraceU for the process */
};

/* ---- Channels ------------------------------------------------------------------------------- */

/* The library's side of a channel. Once the connection is gone, all of it does nothing. */
struct IVEMzopChannelCallback : IUnknown {
  virtual ZOP_HANDLE GetHandle() = 0;
  /* 0 trace it, 1 the partner is a system, 2 tables travel whole, 3 the message has ended, 4 it is
   * the thread's current connection, 5 no statistics, 6 it is broken. */
  virtual int32_t DriverState(uint32_t event) = 0;
  /* These two answer 0, or 1 when they have done nothing. */
  virtual int32_t ResizeBuffer(uint32_t size) = 0;
  virtual int32_t PutData(const void* data, uint32_t length) = 0;
  virtual int32_t IsTraceOn() = 0;
};

/* The program's side. All of it is called on the thread that uses the connection, and answers 0, or
 * 1 for a failure, or throws an IVEMZopTrZenuk*. Abort and Close may also come from another thread
 * that ends the connection. An answer which a Write or FlushWrite doesn't get rid of holds him up
 * for thirty seconds at most. */
struct IVEMzopChannel : IUnknown {
  virtual int32_t Open() = 0; /* never called */
  /* Must call ResizeBuffer. The argument is the pointer that ZopAcceptWithChannelU was given. */
  virtual int32_t Accept(IVEMzopChannelCallback* callback, void* argument, uint32_t length) = 0;
  /* A piece of a message; last is 1 for the piece that ends it. */
  virtual int32_t Write(const uint8_t* data, uint32_t length, uint32_t last) = 0;
  /* Waits for the next piece. */
  virtual int32_t Read(uint8_t* buffer, uint32_t size, uint32_t* received) = 0;
  virtual int32_t FlushRead() = 0;  /* drops what is left of the partner's message */
  virtual int32_t FlushWrite() = 0; /* a message has been written; may come twice */
  virtual int32_t Close() = 0;      /* the last call; the library then releases the channel */
  /* As Read. The second must not block. */
  virtual int32_t Wait(uint8_t* buffer, uint32_t size, uint32_t* received) = 0;
  virtual int32_t AsyncWaitTest(uint8_t* buffer, uint32_t size, uint32_t* received) = 0;
  virtual int32_t Abort() = 0;                         /* Close follows */
  virtual int32_t ErrorInfo(ZOP_ERROR_INFO* info) = 0; /* adds what it knows of the last failure */
  virtual int32_t Listen() = 0;                        /* never called */
  virtual int32_t DriverInfo(char text[64]) = 0;       /* a name of the conversation, for traces */
  /* Answers the value to use for an option: the one offered will do. */
  virtual uint32_t Handshake(uint32_t option, uint32_t value) = 0;
};

struct ChannelError {
  uint32_t size; /* of this record, in bytes */
  uint32_t line;
  VEM_UC file[13]; /* neither needs a terminator */
  VEM_UC text[256];
};

/* Throw a pointer of this type. The library releases it. */
struct IVEMZopTrZenuk : IUnknown {
  virtual const ChannelError* GetError() = 0;
};

} /* namespace zop_com */

extern "C" {

/* Makes an empty object of one of the two classes. The second and third argument are not read.
 * Answers     S_OK with the interface; E_NOINTERFACE, REGDB_E_CLASSNOTREG, E_POINTER,
 *             E_OUTOFMEMORY.
 * Frees       the caller, by Release. */
ZOP_API zop_com::HRESULT ZopCreateItabObjU(const zop_com::GUID& class_id, zop_com::IUnknown* outer,
                                           uint32_t context, const zop_com::GUID& interface_id,
                                           void** object);

/* Starts the library and accepts a server connection over a channel. From then on the whole process
 * counts as a front end, and any function of the library may throw a const VEM_UC*: the text of an
 * exception of a channel, or the key of a runtime error, which no longer ends the process: that of
 * a table that could not grow, for example, which may be empty then. The text is good until the
 * next one of the thread. This replaces the program's error hook (settings.h).
 * ZopListenU and ZopWaitForRequestU fail on such a connection. When the partner goes, the answer is
 * ZOP_FAILURE, and the only reason is what the channel throws (IVEMZopTrZenuk).
 * Takes       an object that has the interface IVEMzopChannel.
 * Answers     the connection, or 0 with the reason in the thread's last error.
 * Frees       the caller, by ZopCloseU, also after an exception. */
ZOP_API ZOP_HANDLE ZopAcceptWithChannelU(zop_com::IUnknown* channel);
}

#endif

#endif
