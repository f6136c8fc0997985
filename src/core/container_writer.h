// container_writer.h
// Writes containers (container_ids.h) into a connection's buffer. A message begins with its first
// container and leaves with ox_zopput_end. After a failure the caller abandons the message: the id
// and the failing step stand in the thread's last error, and its put-error hook has been called.
//
// Lengths are in bytes, also those of texts, except in ox_zopput_error_message.
#pragma once

#include "core/container_ids.h"
#include "core/control_block.h"

// Bytes as they are. With null for the data only head and trailer are written.
IoCode ox_zopput(ZOP_HANDLE handle, u16 id, const void* data, u32 length);

// A text, in the partner's code page unless that is UTF-16. ZOPIO_ERROR_CONVERSION or
// ZOPIO_ERROR_REPLACEMENT when it has no form there; nothing is written then.
IoCode ox_zopput_string(ZOP_HANDLE handle, u16 id, const VEM_UC* text, u32 length);

// The same two for secrets: a random seed, then the scrambled bytes. More than kMostScrambledBytes
// give ZOPIO_ERROR_NOMEM.
constexpr u32 kMostScrambledBytes = 1024;
IoCode ox_zopscrput(ZOP_HANDLE handle, u16 id, const void* data, u32 length);
IoCode ox_zopscrput_string(ZOP_HANDLE handle, u16 id, const VEM_UC* text, u32 length);

// The text of a parameter. While the connection scrambles values, kIdValue becomes
// kIdScrambledValue.
IoCode ox_zopput_scalar(ZOP_HANDLE handle, u16 id, const VEM_UC* text, u32 length);

// The parts of an error message, with their lengths in units. Null and blank ones are left out.
IoCode ox_zopput_error_message(ZOP_HANDLE handle, const VEM_UC* message_class, u32 class_length,
                               const VEM_UC* type, u32 type_length, const VEM_UC* number,
                               u32 number_length, const VEM_UC* variable1, u32 length1,
                               const VEM_UC* variable2, u32 length2, const VEM_UC* variable3,
                               u32 length3, const VEM_UC* variable4, u32 length4);

// Ends the message and sends what is left of it.
IoCode ox_zopput_end(ZOP_HANDLE handle);

// The calling thread's hook for failed writes; null removes it.
void ox_zopput_set_errhook(void (*hook)());
// Records a failed write and calls the hook. ZOPIO_ERROR_NOMEM when the thread has no block.
IoCode zop_put_error(u16 id, u32 step);

// ---- Rarer forms -------------------------------------------------------------------------------
// No program's call leads here yet.
// Builds the container of a text in memory and answers its size, or 0 when it has no room. A text
// that cannot be converted is copied. Callers rely on: the head carries the length as given.
u32 ox_zopput_to_memory(ZOP_HANDLE handle, u16 id, const VEM_UC* text, u32 length, u8* area,
                        u32 room);
// Tells the partner that a remote object is no longer needed; queued: with the next message.
IoCode ox_zopput_object_id(ZOP_HANDLE handle, const Uuid& object, bool queued);
// Heads whose rest the caller writes: up to the mark of a long length, and that of kIdRawData.
IoCode ox_zopput_long_head(ZOP_HANDLE handle, u16 id);
IoCode ox_zopput_raw_head(ZOP_HANDLE handle, u32 length);
