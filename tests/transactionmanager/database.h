// Berkeley DB as a resource manager, for one thread of a process.
#pragma once

#include <string>

#include "tests/transactionmanager/xa.h"

namespace database {

// Its xa_info is a directory.
extern const xa_switch_t xaSwitch;

// The one table: open it outside of any branch, and close it before the switch. The others work inside one.
bool openTable();
void closeTable();
bool write(std::string key, std::string value);
std::string read(std::string key);  // empty when there is none

}  // namespace database
