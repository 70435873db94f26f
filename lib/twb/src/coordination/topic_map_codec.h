// The blocks in which a topic-map entry and its destinations travel. Each version of the manager added some;
// the caller knows the version, and so which of them are present.
//
// A decoder gives false when the message ends early, a text exceeds its field or there are too many
// partitions. It may have filled a part of the record by then. An encoder's failure shows in the writer.
#pragma once

#include "lib/twb/src/coordination/topic_map_entry.h"
#include "lib/twb/src/foundation/log.h"
#include "lib/twb/src/packets/packet_reader.h"
#include "lib/twb/src/packets/packet_writer.h"

namespace kx::twb::cm {

// ---- The topic. Its topic_type decides the form of each block ----

[[nodiscard]] bool twbcm_get_tmap_base_fields(twbCMTmapEntry& entry, PacketReader& in);
void twbcm_set_tmap_base_fields(const twbCMTmapEntry& entry, PacketWriter& out);

// Above version 100.
[[nodiscard]] bool twbcm_get_2_4_tmap_entry_fields(twbCMTmapEntry& entry, PacketReader& in, Logger logger);
void twbcm_set_2_4_tmap_entry_fields(const twbCMTmapEntry& entry, PacketWriter& out, Logger logger);

// Above 2400. A transmitter's fields have another order in each direction.
[[nodiscard]] bool twbcm_get_2_5_tmap_entry_fields(twbCMTmapEntry& entry, PacketReader& in, Logger logger);
void twbcm_set_2_5_tmap_entry_fields(const twbCMTmapEntry& entry, PacketWriter& out, Logger logger);

// Above 2600.
[[nodiscard]] bool twbcm_get_2_6_tmap_entry_fields(twbCMTmapEntry& entry, PacketReader& in, Logger logger);
void twbcm_set_2_6_tmap_entry_fields(const twbCMTmapEntry& entry, PacketWriter& out, Logger logger);

// ---- A destination, behind its address and ports ----

// Above 100.
[[nodiscard]] bool twbcm_get_2_4_dest_fields(twbCMTmapDest& dest, PacketReader& in, Logger logger);
void twbcm_set_2_4_dest_fields(const twbCMTmapDest& dest, PacketWriter& out, Logger logger);

// Above 2400, and above 2500. Each is one 32-bit word, which an answer's reader takes itself.
void twbcm_set_dest_lb_partition_id(const twbCMTmapDest& dest, PacketWriter& out);
void twbcm_set_dest_poll_micro(const twbCMTmapDest& dest, PacketWriter& out);

// Above 2600. Empty for a destination without its 2400 fields.
[[nodiscard]] bool twbcm_get_2_6_dest_fields(twbCMTmapDest& dest, PacketReader& in, Logger logger);
void twbcm_set_2_6_dest_fields(const twbCMTmapDest& dest, PacketWriter& out, Logger logger);

}  // namespace kx::twb::cm
