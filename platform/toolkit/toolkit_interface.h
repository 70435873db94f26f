// The TLS toolkit as its callers see it: entry points, attributes and codes. The client finds the entry
// points by name at run time and links none of the toolkit.
//
// Texts are copied and end at their first NUL; a length of 0 means "up to the NUL". What the toolkit hands
// out stays its own, and valid until the handle is closed.
#pragma once

#include <cstdint>

namespace htv {

using Handle = void*;  // of an environment or a secure socket

enum Status : std::int32_t {
  ok = 0,
  noSuchHandle = 1,
  internalFailure = 3,
  noMemory = 4,
  wrongState = 5,  // before the initialisation, or a second one
  repositoryDamaged = 103,
  repositoryNotOpened = 202,
  ownCertificateUnusable = 401,
  noCommonSuite = 402,
  inputOutputFailed = 406,  // errno is what the callback left
  noSuchLabel = 407,
  passwordUnusable = 408,
  badRecord = 410,
  noCommonVersion = 412,
  certificateChanged = 413,
  certificateRefused = 414,
  closedByPartner = 420,
  suiteCannotRun = 422,
  driverNotLoaded = 429,
  noSuchToken = 430,
  tokenFailed = 431,
  wrongTokenPassword = 432,
  noHandshake = 433,
  readWouldBlock = 502,
  mustRead = 550,
  mustWrite = 551,
  unknownAttribute = 701,
  noFipsMode = 710,
  belowSuiteB = 711,
  traceStarted = 1601,
  traceStopped = 1602,
  traceDidNotRun = 1603,
  traceRanAlready = 1604,
  traceNotStarted = 1605,
};

// ---- Attributes ----

enum BufferAttribute : std::int32_t {
  HTV_USER_DATA = 200,  // bytes
  HTV_KEYRING_FILE = 201,
  HTV_KEYRING_LABEL = 203,  // no buffer: the repository's default certificate
  HTV_KEYRING_STASH_FILE = 204,
  HTV_LDAP_SERVER = 209,
  HTV_LDAP_USER = 210,
  HTV_LDAP_USER_PW = 211,
  HTV_PKCS11_DRIVER_PATH = 213,
  HTV_PKCS11_TOKEN_LABEL = 214,
  HTV_PKCS11_TOKEN_PWD = 215,
  HTV_VERSION = 220,
  HTV_OCSP_URL = 221,
  HTV_OCSP_PROXY_SERVER_NAME = 223,
  HTV_UNKNOWNREVOCATIONSTATUS_SUBJECT = 224,
  HTV_SSL_EXTN_SERVERNAME_REQUEST = 230,
  HTV_SSL_EXTN_SERVERNAME_LIST = 232,  // bytes: a server name and a label, each ended by a NUL
  HTV_SSL_EXTN_SERVERNAME_USED = 234,
  HTV_LAST_VALIDATION_SUBJECT = 235,
  HTV_V3_CIPHER_SPECS_EX = 240,
  HTV_TLSV10_CIPHER_SPECS_EX = 241,
  HTV_TLSV12_CIPHER_SPECS_EX = 243,
  HTV_CONNECT_CIPHER_SPEC = 244,
  HTV_SSL_EXTN_SIGALG = 245,
  HTV_VALIDATION_LOG = 248,
  HTV_UNKNOWNREVOCATIONSTATUS_SUBJECT_NOAIA = 252,
};

// As the name of an LDAP server: none, but the distribution points that certificates name.
inline constexpr char distributionPointsOnly[] = "URI";

enum NumericAttribute : std::int32_t {
  HTV_FD = 300,
  HTV_LDAP_SERVER_PORT = 303,
  HTV_V3_SIDCACHE_SIZE = 305,
  HTV_LDAP_SERVER_INDEX = 306,  // the server that name, port, user and password are set for
  HTV_CRL_CACHE_ENTRY_LIFETIME = 308,
  HTV_LAST_VALIDATION_ERROR = 311,
  HTV_OCSP_PROXY_SERVER_PORT = 312,
  HTV_LDAP_SERVER_VERSION = 314,
  HTV_OCSP_MAX_RESPONSE_SIZE = 315,
  HTV_HTTP_CDP_MAX_RESPONSE_SIZE = 316,
};

enum EnumAttribute : std::int32_t {
  HTV_CLIENT_AUTH_TYPE = 401,
  HTV_SESSION_TYPE = 402,
  HTV_PROTOCOL_SSLV2 = 403,
  HTV_PROTOCOL_SSLV3 = 404,
  HTV_PROTOCOL_USED = 405,
  HTV_ACCELERATOR_RAINBOW_CS = 408,
  HTV_ACCELERATOR_NCIPHER_NF = 409,
  HTV_SERVER_AUTH_TYPE = 410,
  HTV_LDAP_REQUIRED_AT_INIT = 412,
  HTV_PKCS11_ACCELERATOR_MODE = 417,
  HTV_CC_MODE_CONTROL = 418,
  HTV_VEK_FIPS_MODE_PROCESSING = 421,
  HTV_PKIX_CERT_VALIDATION_MODE = 422,
  HTV_USE_SOC_MUTEX = 424,
  HTV_USE_SESSION_PROTECTION_IO = 425,
  // The rest are HTV_TRUE or HTV_FALSE.
  HTV_OCSP_ENABLE = 426,
  HTV_URI_CDP_DISABLE = 429,
  HTV_PROTOCOL_TLSV10 = 436,
  HTV_PROTOCOL_TLSV11 = 437,
  HTV_PROTOCOL_TLSV12 = 438,
  HTV_ALLOW_ABBREVIATED_RENEGOTIATION = 443,
  HTV_ALLOW_ANY_RENEGOTIATION = 446,
  HTV_ALLOW_ONLY_EXTENDED_RENEGOTIATION = 447,
  HTV_RENEGOTIATION_PEER_IDENTITY_CHECK = 453,
  HTV_SSL_SUITEB_128BIT_MODE_PROCESSING = 455,
  HTV_SSL_SUITEB_192BIT_MODE_PROCESSING = 456,
  HTV_CRYPTOTEST_ENABLE = 458,
  HTV_ENFORCE_TDEA_RESTRICTION = 463,
  HTV_STRICTCHECK_CBCPADBYTES = 471,
  HTV_USE_IO_EVENTS = 473,
  HTV_ENFORCE_GCM_RESTRICTION = 498,
  HTV_HTTP_POLL_ENABLE = 4001,
  HTV_VEK_NOLOAD_C = 4007,
};

enum EnumValue : std::int32_t {
  HTV_FALSE = 0,
  HTV_TRUE = 1,
  HTV_CLIENT_AUTH_FULL = 503,
  HTV_CLIENT_SESSION = 507,
  HTV_SERVER_SESSION_WITH_CL_AUTH = 509,
  HTV_PROTOCOL_SSLV2_OFF = 511,
  HTV_PROTOCOL_SSLV3_ON = 512,
  HTV_PROTOCOL_SSLV3_OFF = 513,
  HTV_PROTOCOL_USED_TLSV10 = 520,
  HTV_ACCELERATOR_RAINBOW_CS_ON = 530,
  HTV_ACCELERATOR_RAINBOW_CS_OFF = 531,
  HTV_ACCELERATOR_NCIPHER_NF_ON = 532,
  HTV_ACCELERATOR_NCIPHER_NF_OFF = 533,
  HTV_SERVER_AUTH_FULL = 534,
  HTV_LDAP_REQUIRED_AT_INIT_OFF = 538,
  HTV_PKCS11_SYMMETRIC_CIPHER_ON = 549,
  HTV_PKCS11_SYMMETRIC_CIPHER_OFF = 550,
  HTV_CC_MODE_FIPS_ON = 557,
  HTV_CC_MODE_STRICT_BASIC_CONST_ON = 565,
  HTV_CC_MODE_ENFORCE_RIP_ON = 567,
  HTV_VEK_FIPS_MODE_PROCESSING_OFF = 576,
  HTV_PKIX_CERT_VALIDATION_MODE_ON = 577,
  HTV_USE_SOC_MUTEX_ON = 590,
  HTV_USE_SESSION_PROTECTION_IO_ON = 592,
  HTV_PROTOCOL_USED_TLSV12 = 596,
};

enum Request : std::int32_t {
  HTV_ENV_RESET_ENV = 100,  // of an environment
  HTV_RESET_CIPHER = 100,   // of a socket: a whole new handshake
  HTV_RESET_SESSION = 101,
};

// ---- Certificates ----

constexpr std::int32_t HTV_PARTNER_CERT_INFO = 700;

enum CertificatePart : std::int32_t { CERT_BODY_DER = 600, CERT_SUBJECT_DN = 616, CERT_ISSUER_DN = 656 };

struct CertificateElement {
  std::int32_t identifier;
  const char* data;
  std::int32_t length;
};

// ---- Callbacks ----

enum CallbackAttribute : std::int32_t { HTV_IO_CALLBACK = 800, HTV_CIPHER_SESSION_RESET = 807 };

constexpr int HTV_SET_NON_BLOCKING = 900;  // request to the I/O control
constexpr int wouldBlockError = 10035;

// The toolkit does no input or output of a socket itself. Read and write answer the number of bytes, or -1
// with a number in errno. During a handshake or a key reset they wait; otherwise they may say
// wouldBlockError. The last argument points to the socket's copy of HTV_USER_DATA.
struct IoCallbacks {
  int (*read)(int socket, void* buffer, int length, const char* userData);
  int (*write)(int socket, const void* data, int length, const char* userData);
  void* unused1;
  int (*control)(int socket, int request, const char* userData);
  void* unused2;
  void* unused3;
};

// The client of an inbound socket has reset the key.
using ResetCallback = int (*)(Handle socket);

}  // namespace htv

// ---- Entry points ----
//
// One thread may write to a secure socket while another one reads. Peeks and key resets count as reads.
extern "C" {
#pragma GCC visibility push(default)

std::int32_t htv_start_trace_ext(const char* file, std::uint32_t options, std::uint32_t components,
                                 std::uint32_t events, std::int32_t fileSize, std::int32_t fileCount);
std::int32_t htv_stop_trace();

std::int32_t htv_environment_open(htv::Handle* environment);
std::int32_t htv_environment_close(htv::Handle* environment);
std::int32_t htv_environment_init(htv::Handle environment);
std::int32_t htv_environment_misc(htv::Handle* environment, std::int32_t request);

std::int32_t htv_secure_soc_open(htv::Handle environment, htv::Handle* socket);
std::int32_t htv_secure_soc_init(htv::Handle socket);
std::int32_t htv_secure_soc_close(htv::Handle* socket);
std::int32_t htv_secure_soc_read(htv::Handle socket, char* buffer, std::int32_t size, std::int32_t* received);
std::int32_t htv_secure_soc_peek(htv::Handle socket, char* buffer, std::int32_t size, std::int32_t* received);
// Takes all the data. After mustWrite, writes of 0 bytes go on with what is not out yet.
std::int32_t htv_secure_soc_write(htv::Handle socket, const char* data, std::int32_t length,
                                  std::int32_t* written);
std::int32_t htv_secure_soc_misc(htv::Handle socket, std::int32_t request);

std::int32_t htv_attribute_set_buffer(htv::Handle handle, std::int32_t attribute, const char* buffer,
                                      std::int32_t length);
std::int32_t htv_attribute_get_buffer(htv::Handle handle, std::int32_t attribute, const char** buffer,
                                      std::int32_t* length);
std::int32_t htv_attribute_set_numeric_value(htv::Handle handle, std::int32_t attribute, std::int32_t value);
std::int32_t htv_attribute_get_numeric_value(htv::Handle handle, std::int32_t attribute, std::int32_t* value);
std::int32_t htv_attribute_set_enum(htv::Handle handle, std::int32_t attribute, std::int32_t value);
std::int32_t htv_attribute_get_enum(htv::Handle handle, std::int32_t attribute, std::int32_t* value);
// An IoCallbacks record, which is copied, or a ResetCallback.
std::int32_t htv_attribute_set_callback(htv::Handle socket, std::int32_t attribute, const void* callback);

std::int32_t htv_attribute_get_cert_info(htv::Handle socket, std::int32_t which,
                                         const htv::CertificateElement** elements, std::int32_t* count);
std::int32_t htv_get_cert_by_label(htv::Handle handle, const char* label,
                                   const htv::CertificateElement** elements, std::int32_t* count);

const char* htv_strerror(std::int32_t status);

#pragma GCC visibility pop
}
