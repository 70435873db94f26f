// The flow of each verb: it checks the arguments, sends the request, and puts what the reply brings into the
// application's structures. How it ends stands in the call.
#pragma once

#include "lib/client/flows/verb_call.h"

namespace kx {

void connectFlow(VerbCall& call);
void disconnectFlow(VerbCall& call);

void openFlow(VerbCall& call);
void closeFlow(VerbCall& call);

void putFlow(VerbCall& call);  // put and put one
void getFlow(VerbCall& call);

void inquireFlow(VerbCall& call);
void setFlow(VerbCall& call);
void statusFlow(VerbCall& call);

void subscribeFlow(VerbCall& call);
void subscriptionRequestFlow(VerbCall& call);

void unitOfWorkFlow(VerbCall& call);     // commit and back out
void xaResourceFlow(VerbCall& call);     // xa_open and xa_close
void xaTransactionFlow(VerbCall& call);  // the calls that name one transaction
void xaRecoverFlow(VerbCall& call);
void xaCompleteFlow(VerbCall& call);

void serviceProviderFlow(VerbCall& call);

}  // namespace kx
