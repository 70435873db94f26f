/* Runs the commands of its standard input.
 *
 *   run_commands [-w MILLISECONDS] [-u USER] [QUEUE_MANAGER]
 *
 * Without a queue manager they work on the client's channel table. With one, also one with an empty name,
 * they go to its command server; -w says how long to wait for a reply. With -u the first line of the input is
 * the password. */
#define _POSIX_C_SOURCE 200809L
#include <kxclient/kxi_commands.h>

#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <termios.h>
#include <unistd.h>

static void readPassword(char* password, int size) {
  struct termios before;
  const int isTerminal = tcgetattr(STDIN_FILENO, &before) == 0;
  if (isTerminal) {
    struct termios silent = before;
    silent.c_lflag = (silent.c_lflag & ~(tcflag_t)ECHO) | ECHONL;
    tcsetattr(STDIN_FILENO, TCSAFLUSH, &silent);
    fputs("Password: ", stderr);
  }
  const int isRead = fgets(password, size, stdin) != NULL;
  if (isTerminal) tcsetattr(STDIN_FILENO, TCSANOW, &before);

  /* The rest of a line that does not fit would be echoed as a command. */
  if (!isRead || (strchr(password, '\n') == NULL && !feof(stdin))) {
    fputs("The password is missing or too long.\n", stderr);
    exit(KXCMD_CONNECTION_FAILED);
  }
  password[strcspn(password, "\r\n")] = '\0';
}

static int usage(void) {
  fputs("usage: run_commands [-w MILLISECONDS] [-u USER] [QUEUE_MANAGER]\n", stderr);
  return 2;
}

int main(int count, char** arguments) {
  CommandToolParms parms = {.InStream = stdin, .OutStream = stdout};
  char password[1024] = "";

  for (int option; (option = getopt(count, arguments, "w:u:")) != -1;) {
    if (option == 'w')
      parms.WaitInterval = atoi(optarg);
    else if (option == 'u')
      parms.UserId = optarg;
    else
      return usage();
  }
  if (optind == count)
    parms.Flags |= KXCMD_LOCAL;
  else if (optind + 1 == count && strlen(arguments[optind]) <= sizeof parms.QMgrName)
    memcpy(parms.QMgrName, arguments[optind], strlen(arguments[optind]));
  else
    return usage();

  if (parms.UserId != NULL) {
    readPassword(password, sizeof password);
    parms.Password = password;
  }
  if (isatty(STDIN_FILENO)) {
    parms.Flags |= KXCMD_NO_ECHO;
    parms.PromptTemplate = "> ";
  }
  return reqClientKXSC(&parms);
}
