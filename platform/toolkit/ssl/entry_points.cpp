// The entry points: each finds the record of its handle and lets no exception out.
#include <cxxabi.h>
#include <openssl/err.h>

#include <cerrno>

#include "platform/toolkit/ssl/secure_socket.h"
#include "platform/toolkit/sys/toolkit_trace.h"

namespace htv {
namespace {

// Handed out by pointer for HTV_VERSION, so it has to be static storage and not a temporary.
constexpr char version[] = "8.0.50.59";

void emptyErrorQueue() {
  if (ERR_peek_error() != 0) ERR_clear_error();
}

// OpenSSL takes whatever the thread's error queue holds for a failure of its next call: ours here, and the
// application's afterwards. Only the end of the thread goes on, which C++ shows as an exception.
[[gnu::no_sanitize("null")]] std::int32_t guarded(auto step) {
  emptyErrorQueue();
  // The starting value is also the answer of the empty catch (...) below: an exception that is
  // neither the thread's end nor std::bad_alloc leaves it as it is.
  Status status = internalFailure;
  try {
    status = step();
  } catch (abi::__forced_unwind&) {
    // Cancelling a thread, or pthread_exit inside a callback, unwinds the stack with this
    // exception. glibc aborts the process if a handler swallows it, so it has to come before catch
    // (...) and be thrown again.
    throw;
  } catch (const std::bad_alloc&) {
    status = noMemory;
  } catch (...) {
  }
  // Clearing the queue may change errno, so the value that the step left is carried over it to the
  // caller.
  const int error = errno;
  emptyErrorQueue();
  errno = error;
  return status;
}

// ---- Handles ----

template <typename Record>
Record* recordOf(Handle handle, HandleRecord::Kind kind) {
  // The handle was stored as a HandleRecord pointer, and the cast has to go back to that same type
  // before the kind can be read. Null and a record of the other kind both give null, but any other
  // value is read through, so it must point to a record that is still open.
  auto* record = static_cast<HandleRecord*>(handle);
  return record != nullptr && record->EyeCatcher == kind ? static_cast<Record*>(record) : nullptr;
}

Environment* environmentOf(Handle handle) {
  return recordOf<Environment>(handle, HandleRecord::Kind::environment);
}

SecureSocket* socketOf(Handle handle) {
  return recordOf<SecureSocket>(handle, HandleRecord::Kind::socket);
}

// The handle is looked up before the guard, so a wrong one is answered with noSuchHandle without
// touching the thread's error queue.
std::int32_t onEnvironment(Handle handle, auto step) {
  Environment* environment = environmentOf(handle);
  return environment == nullptr ? noSuchHandle : guarded([&] { return step(environment); });
}

std::int32_t onSocket(Handle handle, auto step) {
  SecureSocket* socket = socketOf(handle);
  return socket == nullptr ? noSuchHandle : guarded([&] { return step(socket); });
}

// For what makes sense only after concludeHandshake has set established. An open socket before
// that gives wrongState, a handle of another kind noSuchHandle.
std::int32_t onEstablished(Handle handle, auto step) {
  return onSocket(handle,
                  [&](SecureSocket* socket) { return socket->established ? step(socket) : wrongState; });
}

// Settings lie in the base record, so one path serves both kinds of handle. A socket gets its own
// copy when it is opened: changing an environment afterwards affects the sockets opened later, not
// those that exist.
std::int32_t onSettings(Handle handle, auto step) {
  if (environmentOf(handle) == nullptr && socketOf(handle) == nullptr) return noSuchHandle;
  return guarded([&] { return step(&static_cast<HandleRecord*>(handle)->settings); });
}

// ---- What a socket has found ----

const std::string* resultText(const SecureSocket* socket, std::int32_t attribute) {
  // An environment's handle arrives here as null, and the caller then turns to the settings.
  if (socket == nullptr) return nullptr;
  const auto& result = socket->result;
  switch (attribute) {
    case HTV_UNKNOWNREVOCATIONSTATUS_SUBJECT: return &result.unknown.certificates;
    case HTV_UNKNOWNREVOCATIONSTATUS_SUBJECT_NOAIA: return &result.unknown.withoutOcspAddress;
    case HTV_VALIDATION_LOG: return &result.unknown.log;
    // On the accepting side this is the name that the client sent. On the connecting side null
    // sends the caller on to the settings.
    case HTV_SSL_EXTN_SERVERNAME_REQUEST: return socket->settings.inbound ? &result.serverName : nullptr;
    case HTV_SSL_EXTN_SERVERNAME_USED: return &result.serverName;
    case HTV_LAST_VALIDATION_SUBJECT: return &result.refusal.text;
    case HTV_CONNECT_CIPHER_SPEC: return &result.suite;
    default: return nullptr;
  }
}

std::int32_t receive(Status (*operation)(SecureSocket*, std::span<char>, std::int32_t*), Handle handle,
                     char* buffer, std::int32_t size, std::int32_t* received) {
  *received = 0;
  // The count was set to 0 before the handle is looked up, so the caller finds 0 after a wrong
  // handle or state too.
  return onEstablished(handle, [&](SecureSocket* socket) {
    // Checked before the cast, which would turn a size of -1 into the largest std::size_t and let
    // the operation write far past the buffer.
    return size <= 0 ? unknownAttribute
                     : operation(socket, {buffer, static_cast<std::size_t>(size)}, received);
  });
}

}  // namespace
}  // namespace htv

using namespace htv;

// ---- Trace ----

std::int32_t htv_start_trace_ext(const char* file, std::uint32_t, std::uint32_t, std::uint32_t,
                                 std::int32_t fileSize, std::int32_t fileCount) {
  // The three numbers between the file and its size are accepted for the sake of the signature and
  // ignored.
  return startTrace(file, fileSize, fileCount);
}

std::int32_t htv_stop_trace() {
  return stopTrace();
}

// ---- Environments ----

std::int32_t htv_environment_open(Handle* environment) {
  // OpenSSL's exit handler would take its state away under threads that still run.
  if (OPENSSL_init_ssl(OPENSSL_INIT_NO_ATEXIT, nullptr) != 1) return internalFailure;
  // The new record is converted to HandleRecord before it becomes a handle, because recordOf casts
  // back from exactly that type.
  return guarded([&] {
    *environment = static_cast<HandleRecord*>(new Environment{{HandleRecord::Kind::environment}});
    return ok;
  });
}

std::int32_t htv_environment_close(Handle* handle) {
  return onEnvironment(*handle, [&](Environment* environment) {
    *handle = nullptr;
    // Sockets opened from this environment hold their own share of its foundation, so they go on
    // working and the last of them frees it.
    delete environment;
    return ok;
  });
}

std::int32_t htv_environment_init(Handle environment) {
  // A second call on the same environment gives wrongState, and one after a failure tries again
  // from the start.
  return onEnvironment(environment, initialiseEnvironment);
}

std::int32_t htv_environment_misc(Handle* environment, std::int32_t request) {
  // The reset changes nothing and the handle stays valid, but callers that ask for it are told ok.
  return onEnvironment(*environment,
                       [&](Environment*) { return request == HTV_ENV_RESET_ENV ? ok : unknownAttribute; });
}

// ---- Secure sockets ----

std::int32_t htv_secure_soc_open(Handle handle, Handle* opened) {
  return onEnvironment(handle, [&](const Environment* environment) {
    // Without the initialisation there is no context or repository for a socket to share.
    if (environment->foundation == nullptr) return wrongState;
    // Owned here until release() below, so that an exception while the settings are copied frees
    // the half-made socket.
    auto socket = std::make_unique<SecureSocket>();
    // recordOf finds a socket by this mark alone; without it each later call would answer
    // noSuchHandle.
    socket->EyeCatcher = HandleRecord::Kind::socket;
    socket->settings = environment->settings;
    socket->foundation = environment->foundation;
    *opened = static_cast<HandleRecord*>(socket.release());
    return ok;
  });
}

std::int32_t htv_secure_soc_init(Handle socket) {
  return onSocket(socket, runHandshake);
}

std::int32_t htv_secure_soc_close(Handle* handle) {
  // Takes the record back from the caller at once. It is destroyed when this function returns,
  // which is after the goodbye, so sayGoodbye still works on a live socket.
  const std::unique_ptr<SecureSocket> socket(socketOf(*handle));
  if (socket == nullptr) return noSuchHandle;
  // The result is dropped on purpose: a goodbye that fails or throws must not keep the socket from
  // being closed. It runs for sockets whose handshake never finished as well, so sayGoodbye has to
  // cope with them.
  onSocket(*handle, [](SecureSocket* closing) {
    sayGoodbye(closing);
    return ok;
  });
  *handle = nullptr;
  return ok;
}

std::int32_t htv_secure_soc_read(Handle socket, char* buffer, std::int32_t size, std::int32_t* received) {
  return receive(readSocket, socket, buffer, size, received);
}

std::int32_t htv_secure_soc_peek(Handle socket, char* buffer, std::int32_t size, std::int32_t* received) {
  return receive(peekSocket, socket, buffer, size, received);
}

std::int32_t htv_secure_soc_write(Handle handle, const char* data, std::int32_t length,
                                  std::int32_t* written) {
  *written = 0;
  return onEstablished(handle, [&](SecureSocket* socket) {
    // A negative length would become a huge std::size_t in the cast below. Zero is passed on,
    // unlike in receive, where it is refused.
    if (length < 0) return unknownAttribute;
    const auto status = writeSocket(socket, {data, static_cast<std::size_t>(length)});
    // The count is all or nothing: the full length for ok and for mustWrite, else the 0 set above.
    // With 500 bytes and mustWrite the caller reads 500, so the data counts as taken although the
    // socket still has to write.
    if (status == ok || status == mustWrite) *written = length;
    return status;
  });
}

std::int32_t htv_secure_soc_misc(Handle handle, std::int32_t request) {
  return onEstablished(handle, [&](SecureSocket* socket) {
    if (request == HTV_RESET_SESSION) return ok;  // no session is ever kept
    // Only the connecting side may start a key reset; an accepting socket gets unknownAttribute.
    return request == HTV_RESET_CIPHER && !socket->settings.inbound ? resetKey(socket) : unknownAttribute;
  });
}

// ---- Attributes ----

std::int32_t htv_attribute_set_buffer(Handle handle, std::int32_t attribute, const char* buffer,
                                      std::int32_t length) {
  return onSettings(handle,
                    [&](Settings* settings) { return setBuffer(settings, attribute, buffer, length); });
}

std::int32_t htv_attribute_get_buffer(Handle handle, std::int32_t attribute, const char** buffer,
                                      std::int32_t* length) {
  return onSettings(handle, [&](Settings* settings) {
    // What a socket has found comes before its settings. An attribute that resultText does not
    // know, or an environment's handle, gives null here and is looked up in the settings next.
    const std::string* text = resultText(socketOf(handle), attribute);
    if (text == nullptr && attribute != HTV_VERSION)
      if (const auto status = getBuffer(*settings, attribute, &text); status != ok) return status;
    // The caller gets a pointer into the record and no copy, so it holds until that text changes
    // or the handle is closed. An empty text is reported as null with length 0, the version as its
    // 9 characters.
    const std::string_view value = attribute == HTV_VERSION ? version
                                   : text != nullptr        ? std::string_view(*text)
                                                            : "";
    *buffer = value.empty() ? nullptr : value.data();
    *length = static_cast<std::int32_t>(value.size());
    return ok;
  });
}

std::int32_t htv_attribute_set_numeric_value(Handle handle, std::int32_t attribute, std::int32_t value) {
  return onSettings(handle, [&](Settings* settings) { return setNumber(settings, attribute, value); });
}

std::int32_t htv_attribute_get_numeric_value(Handle handle, std::int32_t attribute, std::int32_t* value) {
  if (attribute != HTV_LAST_VALIDATION_ERROR)
    return onSettings(handle, [&](Settings* settings) { return getNumber(*settings, attribute, value); });
  // Asks for a socket but not for an established one, because the reason of a refusal is wanted
  // just when the handshake has failed.
  return onSocket(handle, [&](const SecureSocket* socket) {
    *value = socket->result.refusal.error;
    return ok;
  });
}

std::int32_t htv_attribute_set_enum(Handle handle, std::int32_t attribute, std::int32_t value) {
  return onSettings(handle, [&](Settings* settings) { return setChoice(settings, attribute, value); });
}

std::int32_t htv_attribute_get_enum(Handle handle, std::int32_t attribute, std::int32_t* value) {
  if (attribute != HTV_PROTOCOL_USED)
    return onSettings(handle,
                      [&](const Settings* settings) { return getChoice(*settings, attribute, value); });
  // The protocol is known only once concludeHandshake has stored it; before that the answer is
  // wrongState and the value is left alone.
  return onEstablished(handle, [&](const SecureSocket* socket) {
    *value = socket->result.protocol;
    return ok;
  });
}

std::int32_t htv_attribute_set_callback(Handle handle, std::int32_t attribute, const void* callback) {
  return onSocket(handle, [&](SecureSocket* socket) {
    // The two attributes read the pointer differently. For the I/O callbacks it points to a
    // structure, which is copied, so the caller need not keep it; null is refused as
    // unknownAttribute. For the reset it is the function itself, and null is stored like any other
    // value.
    if (attribute == HTV_IO_CALLBACK && callback != nullptr)
      socket->settings.io = *static_cast<const IoCallbacks*>(callback);
    else if (attribute == HTV_CIPHER_SESSION_RESET)
      socket->settings.onReset = reinterpret_cast<ResetCallback>(const_cast<void*>(callback));
    else
      return unknownAttribute;
    return ok;
  });
}

// ---- Certificates ----

std::int32_t htv_attribute_get_cert_info(Handle handle, std::int32_t which,
                                         const CertificateElement** elements, std::int32_t* count) {
  return onEstablished(handle, [&](const SecureSocket* socket) {
    if (which != HTV_PARTNER_CERT_INFO) return unknownAttribute;
    *elements = nullptr;
    *count = 0;
    // A partner that showed no certificate leaves partnerInfo empty. That is no error: the caller
    // gets ok with null and 0.
    if (const auto& info = socket->result.partnerInfo) info->handOut(elements, count);
    return ok;
  });
}

std::int32_t htv_get_cert_by_label(Handle handle, const char* label, const CertificateElement** elements,
                                   std::int32_t* count) {
  // Used for its check that the handle is an environment or a socket, on which the lookup below
  // relies; the settings themselves are not needed.
  return onSettings(handle, [&](Settings*) {
    const SecureSocket* socket = socketOf(handle);
    // A socket asks its own share of the foundation, so this works even after its environment has
    // been closed. If the handle is no socket, it must be an environment, so environmentOf cannot
    // give null here.
    const auto& foundation = socket != nullptr ? socket->foundation : environmentOf(handle)->foundation;
    if (foundation == nullptr) return wrongState;
    // A null label is passed on as no label at all, which is different from an empty one.
    const Identity* identity = findIdentity(
        foundation->repository, label == nullptr ? std::nullopt : std::optional<std::string>(label));
    // On this path elements and count keep what the caller had in them, so the status has to be
    // checked first.
    if (identity == nullptr) return noSuchLabel;
    identity->info->handOut(elements, count);
    return ok;
  });
}

// ---- Texts ----

const char* htv_strerror(std::int32_t status) {
  // There is no default, so that the compiler can warn when a new Status has no text. A number
  // outside the enumeration matches no case and reaches the last line. The texts are literals that
  // the caller must not free.
  switch (static_cast<Status>(status)) {
    case ok: return "done";
    case noSuchHandle: return "no such handle";
    case internalFailure: return "internal failure";
    case noMemory: return "out of memory";
    case wrongState: return "the handle is not initialised, or is so already";
    case repositoryDamaged: return "the key repository is damaged";
    case repositoryNotOpened: return "the key repository cannot be opened";
    case ownCertificateUnusable: return "this end's certificate is too weak";
    case noCommonSuite: return "no suite in common with the partner";
    case inputOutputFailed: return "a callback has failed";
    case noSuchLabel: return "no certificate has this label";
    case passwordUnusable: return "the stash file is missing, open to others, or wrong";
    case badRecord: return "an alert, or a damaged record";
    case noCommonVersion: return "no version in common with the partner, or no secure renegotiation";
    case certificateChanged: return "another certificate at a key reset";
    case certificateRefused: return "the partner's certificate is refused";
    case closedByPartner: return "the partner has closed";
    case suiteCannotRun: return "none of the suites can run";
    case driverNotLoaded: return "the hardware's driver cannot be loaded";
    case noSuchToken: return "no token has this label";
    case tokenFailed: return "the token or its key has failed";
    case wrongTokenPassword: return "the token's password is wrong";
    case noHandshake: return "the first bytes are no handshake";
    case readWouldBlock: return "nothing to read yet";
    case mustRead: return "the socket has to read first";
    case mustWrite: return "the socket has to write first";
    case unknownAttribute: return "unknown attribute or value";
    case noFipsMode: return "there is no FIPS mode";
    case belowSuiteB: return "the partner's certificate misses the Suite B level";
    case traceStarted: return "the trace has started";
    case traceStopped: return "the trace has stopped";
    case traceDidNotRun: return "the trace did not run";
    case traceRanAlready: return "the trace ran already";
    case traceNotStarted: return "the trace file cannot be written";
  }
  return "unknown status";
}
