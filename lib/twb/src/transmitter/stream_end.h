// Where a closing topic's stream ends, and which SPM tells of it with PGM_OPT_FIN.
#pragma once

namespace kx::twb::tx {

struct vyrTxTopic;
struct Destination;

// Under the send lock.
struct StreamEnd {
  bool submittersAreOut = false;  // behind `accepting`: nobody adds a message any more
  bool told = false;              // by an SPM that was built at the end
};

// Neither a packet that is open, unless the application wants it so, nor one on its way to the socket is
// left. Needs no lock.
bool allHasLeft(const vyrTxTopic& topic);

// ---- With the send lock held ----

// At the beginning of each pass. A submitter keeps the topic lock until it has added its message, and the
// next one finds the topic closing: so once that lock was free, nothing more comes.
void lookForSubmitters(vyrTxTopic& topic);
// The topic is closing, and somebody may still add a message.
bool awaitsSubmitters(const vyrTxTopic& topic);

// The stream is at its end, and no SPM has said where that is.
bool owesItsEnd(const vyrTxTopic& topic);
// For the SPM that is built next. True when it carries FIN; otherwise it may mark another one as due.
bool takeFin(vyrTxTopic& topic);
// Whether an SPM with FIN is for this destination.
bool mayHearOfEnd(vyrTxTopic& topic, const Destination& destination);

}  // namespace kx::twb::tx
