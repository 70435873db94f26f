// Default values of the interface structures, to start from:
//
//   KXMD descriptor = KXMD_DEFAULT;
//
// All have the lowest version, the channel definition apart. Raise it to use the fields of a higher one.
#pragma once

#include "kxi_structures.h"

// clang-format off

#define KXCHARV_DEFAULT {NULL, 0, 0, 0, KXCCSID_DEFAULT}

#define KXCNO_DEFAULT {                                                                 \
  {'C', 'N', 'O', ' '}, 1, KXCNO_NONE,                                                  \
  0, NULL,                                                                              \
  {0},                                                                                  \
  NULL, 0,                                                                              \
  {0}, 0, NULL,                                                                         \
  NULL, 0, 0, {0}}

#define KXCD_DEFAULT {                                                                  \
  "", 6, KXCHT_SENDER, KXTRANSPORT_LU62, "", "", "", "", "", "", "",                    \
  50, 6000, 10, 60, 999999999, 1200,                                                    \
  "", "", "", "", 999999999, 4194304, 1, 0, "", "", "", "",                             \
  "", "", "", 1, "", "", "",                                                            \
  "", "", 10, 1000,                                                                     \
  300, 0, KXSPEED_FAST, (int32_t)sizeof(KXCD),                                          \
  KX_EXIT_NAME_LENGTH, KX_EXIT_DATA_LENGTH, 0, 0, 0,                                    \
  NULL, NULL, NULL, NULL, NULL, NULL,                                                   \
  NULL, 0, 0,                                                                           \
  0, 0, NULL, NULL, {0}, {0},                                                           \
  "", NULL, 0, 0, -1, "", 0,                                                            \
  {0, -1}, {0, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1},             \
  0, 0, 50, 0, 0,                                                                       \
  10, 0, 999999999, 999999999, 0, KXAFFINITY_PREFERRED,                                 \
  5000, 2, KXDEFRECONNECT_NO,                                                           \
  ""}

#define KXSCO_DEFAULT {                                                                 \
  {'S', 'C', 'O', ' '}, 1, "", "", 0, 0, NULL,                                          \
  0, 0,                                                                                 \
  {KXSUITE_B_NONE, 0, 0, 0},                                                            \
  KXCERT_VAL_ANY,                                                                       \
  ""}

#define KXAIR_DEFAULT {{'A', 'I', 'R', ' '}, 1, KXAIT_CRL_LDAP, "", NULL, 0, 0, "", ""}

#define KXCSP_DEFAULT {{'C', 'S', 'P', ' '}, 1, KXAUTH_NONE, {0}, NULL, 0, 0, {0}, NULL, 0, 0}

#define KXOD_DEFAULT {                                                                  \
  {'O', 'D', ' ', ' '}, 1, KXOT_QUEUE, "", "", "", "",                                  \
  0, 0, 0, 0, 0, 0, NULL, NULL,                                                         \
  {0}, "", "",                                                                          \
  KXCHARV_DEFAULT, KXCHARV_DEFAULT, KXCHARV_DEFAULT, 0}

#define KXMD_DEFAULT {                                                                  \
  {'M', 'D', ' ', ' '}, 1, 0, KXMT_DATAGRAM, KX_UNLIMITED, 0,                           \
  KXENC_NATIVE, KXCCSID_PROCESS, {' ', ' ', ' ', ' ', ' ', ' ', ' ', ' '},              \
  KXPRI_AS_Q_DEF, KXPER_AS_Q_DEF, {0}, {0}, 0, "", "",                                  \
  "", {0}, "", KXAT_NONE, "", "", "", "",                                               \
  {0}, 1, 0, 0, -1}

#define KXPMO_DEFAULT {                                                                 \
  {'P', 'M', 'O', ' '}, 1, 0, -1, 0, 0, 0, 0, "",                                       \
  0, 0, 0, 0, NULL, NULL,                                                               \
  KXHMSG_NONE, KXHMSG_NONE, 0, 0}

#define KXGMO_DEFAULT {                                                                 \
  {'G', 'M', 'O', ' '}, 1, 0, 0, 0, 0, "",                                              \
  KXMO_MSG_ID | KXMO_CORREL_ID, ' ', ' ', ' ', ' ',                                     \
  {0}, -1,                                                                              \
  {0}, KXHMSG_NONE}

#define KXSD_DEFAULT {                                                                  \
  {'S', 'D', ' ', ' '}, 1, 0, "", "", KX_UNLIMITED,                                     \
  KXCHARV_DEFAULT, KXCHARV_DEFAULT, KXCHARV_DEFAULT,                                    \
  {0}, KXPRI_AS_PUBLISHED, {0}, "", KXCHARV_DEFAULT, 0, KXCHARV_DEFAULT}

#define KXSRO_DEFAULT {{'S', 'R', 'O', ' '}, 1, 0, 0}

#define KXSTS_DEFAULT {                                                                 \
  {'S', 'T', 'A', 'T'}, 1, 0, 0, 0, 0, 0, 0, "", "", "", "",                            \
  KXCHARV_DEFAULT, KXCHARV_DEFAULT, 0, 0}

#define KXCBD_DEFAULT {                                                                 \
  {'C', 'B', 'D', ' '}, 1, KXCBT_MESSAGE_CONSUMER, KXCBDO_NONE, NULL, NULL, "", KX_UNLIMITED}

#define KXCTLO_DEFAULT {{'C', 'T', 'L', 'O'}, 1, KXCTLO_NONE, -1, NULL}

#define KXBO_DEFAULT {{'B', 'O', ' ', ' '}, 1, 0}

#define KXCMHO_DEFAULT {{'C', 'M', 'H', 'O'}, 1, 0}
#define KXDMHO_DEFAULT {{'D', 'M', 'H', 'O'}, 1, 0}
#define KXDMPO_DEFAULT {{'D', 'M', 'P', 'O'}, 1, 0}
#define KXBMHO_DEFAULT {{'B', 'M', 'H', 'O'}, 1, KXBMHO_NONE}
#define KXMHBO_DEFAULT {{'M', 'H', 'B', 'O'}, 1, 0}
#define KXSMPO_DEFAULT {{'S', 'M', 'P', 'O'}, 1, 0, KXENC_NATIVE, KXCCSID_DEFAULT}
#define KXIMPO_DEFAULT {                                                                \
  {'I', 'M', 'P', 'O'}, 1, KXIMPO_FIRST, KXENC_NATIVE, KXCCSID_DEFAULT,                 \
  KXENC_NATIVE, 0, 0, KXCHARV_DEFAULT, ""}
#define KXPD_DEFAULT {{'P', 'D', ' ', ' '}, 1, 0, KXPD_SUPPORT_OPTIONAL, 0, KXPD_COPY_DEFAULT}

// clang-format on
