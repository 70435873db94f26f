// Command messages of queue managers, and the parameter block of a command tool. A command message is a
// header and its parameters, one after another. Step from one to the next by StrucLength: what follows a
// parameter's fixed part is padded to a multiple of 4.
#pragma once

#include <stdint.h>
#include <stdio.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef struct KXPCF {
  int32_t Type;  // KXCFT_COMMAND or KXCFT_RESPONSE
  int32_t StrucLength;
  int32_t Version;
  int32_t Command;
  int32_t MsgSeqNumber;
  int32_t Control;
  int32_t CompCode;
  int32_t Reason;
  int32_t ParameterCount;
} KXPCF;

#define KXPCF_COMMAND_VERSION 3
#define KXPCF_RESPONSE_VERSION 1

// Control
#define KXCFC_NOT_LAST 0
#define KXCFC_LAST 1

// Type, also the first field of every parameter
#define KXCFT_COMMAND 1
#define KXCFT_RESPONSE 2
#define KXCFT_INTEGER 3
#define KXCFT_STRING 4
#define KXCFT_INTEGER_LIST 5
#define KXCFT_STRING_LIST 6
#define KXCFT_BYTE_STRING 9
#define KXCFT_INTEGER_FILTER 13
#define KXCFT_STRING_FILTER 14
#define KXCFT_BYTE_STRING_FILTER 15

typedef struct KXCFInteger {
  int32_t Type;
  int32_t StrucLength;
  int32_t Parameter;
  int32_t Value;
} KXCFInteger;

typedef struct KXCFString {
  int32_t Type;
  int32_t StrucLength;
  int32_t Parameter;
  int32_t CodedCharSetId;
  int32_t StringLength;  // the text follows
} KXCFString;

typedef struct KXCFIntegerList {
  int32_t Type;
  int32_t StrucLength;
  int32_t Parameter;
  int32_t Count;  // the values follow
} KXCFIntegerList;

typedef struct KXCFStringList {
  int32_t Type;
  int32_t StrucLength;
  int32_t Parameter;
  int32_t CodedCharSetId;
  int32_t Count;
  int32_t StringLength;  // of each; the texts follow
} KXCFStringList;

typedef struct KXCFByteString {
  int32_t Type;
  int32_t StrucLength;
  int32_t Parameter;
  int32_t StringLength;  // the bytes follow
} KXCFByteString;

typedef struct KXCFIntegerFilter {
  int32_t Type;
  int32_t StrucLength;
  int32_t Parameter;
  int32_t Operator;
  int32_t FilterValue;
} KXCFIntegerFilter;

typedef struct KXCFStringFilter {
  int32_t Type;
  int32_t StrucLength;
  int32_t Parameter;
  int32_t Operator;
  int32_t CodedCharSetId;
  int32_t FilterValueLength;  // the text follows
} KXCFStringFilter;

typedef struct KXCFByteStringFilter {
  int32_t Type;
  int32_t StrucLength;
  int32_t Parameter;
  int32_t Operator;
  int32_t FilterValueLength;  // the bytes follow
} KXCFByteStringFilter;

// Operator. The last four look into lists, or compare with a pattern.
#define KXCFOP_LESS 1
#define KXCFOP_EQUAL 2
#define KXCFOP_NOT_GREATER 3
#define KXCFOP_GREATER 4
#define KXCFOP_NOT_EQUAL 5
#define KXCFOP_NOT_LESS 6
#define KXCFOP_CONTAINS 10
#define KXCFOP_EXCLUDES 13
#define KXCFOP_LIKE 18
#define KXCFOP_NOT_LIKE 21
#define KXCFOP_CONTAINS_LIKE 26
#define KXCFOP_EXCLUDES_LIKE 29

// Values for the markers in the text of a prompt
typedef struct KXInserts {
  char StrucId[4];
  int32_t Number[2];
  const char* Text[3];
} KXInserts;

#define KXINSERTS_STRUC_ID "XMSA"

// What a command tool gives and gets back
typedef struct CommandToolParms {
  uint8_t Reserved1[8];
  uint32_t Flags;
  FILE* OutStream;
  FILE* InStream;
  char QMgrName[48];
  uint8_t Reserved2[48];
  int32_t CommandsRead;
  int32_t SyntaxErrors;
  int32_t CommandsFailed;
  int32_t CommandsSucceeded;
  int32_t WaitInterval;  // for each reply, milliseconds
  int32_t CommandQueueHandle;
  int32_t ReplyQueueHandle;
  int32_t ReturnCode;
  int32_t Continue;
  KXInserts PromptInserts;
  const char* PromptTemplate;  // null or empty: no prompt
  char Prompt[256];
  const char* UserId;
  const char* Password;
} CommandToolParms;

// Flags
#define KXCMD_NO_ECHO 0x00000001
#define KXCMD_TEXT_COMMAND_SERVER 0x00000004
#define KXCMD_LOCAL 0x00000010

// ReturnCode
#define KXCMD_OK 0
#define KXCMD_COMMAND_FAILED 10
#define KXCMD_CONNECTION_FAILED 20

// Reads commands from InStream until it ends, and runs them: with KXCMD_LOCAL on the client's channel table,
// else at the queue manager. Gives ReturnCode, which only rises; the counters only count on. A process has
// one run at a time. While it waits for a line, SIGINT ends the run and not the process.
__attribute__((visibility("default"))) int32_t reqClientKXSC(CommandToolParms* parms);

#ifdef __cplusplus
}
#endif
