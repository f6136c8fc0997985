// Frames from anybody on the way. The reader must find what it reports inside the input; and an
// established session must hand out no data as good but what its partner has sent, and nothing
// readable to the partner. A session that is still shaking hands must not give its protection
// up. The first byte chooses the circumstances.
#include <cstdlib>

#include "security/test_mechanisms.h"
#include "security/test_sessions.h"

namespace {

using namespace session_test;

enum Choice : u8 {
  kAtClient = 1,
  kOnlySigned = 2,
  kBehindTrueFrame = 4,
  kInHandshake = 8,
  kNearEndOfContext = 16,
  kInFourLegs = 32,
};

void require(bool holds) {
  if (!holds) std::abort();
}

// The test mechanism has no secret, so a frame that claims protection may well pass as the
// partner's.
bool read_frames(QapBytes input) {
  QAP_HDL session;
  bool claims_protection = false;
  require(traceable_length(input) <= input.size());
  for (QapParsedFrame frame; UnFrame(&session, input, &frame) == QAP_OK;
       input = input.subspan(frame.whole.size())) {
    const auto is_inside = [&](QapBytes part) {
      return part.empty() || (part.data() >= input.data() + kQapHeaderLength &&
                              part.data() + part.size() <= input.data() + frame.whole.size());
    };
    require(frame.whole.size() >= kQapHeaderLength && frame.whole.size() <= input.size());
    require(is_inside(frame.token) && is_inside(frame.data));
    for (u32 i = 0; i < kQapFieldCount; ++i) require(is_inside(frame.fields[i]));
    claims_protection |= frame.type == FR_DATA_MIC || frame.type == FR_DATA_WRAP;
  }
  return claims_protection;
}

void attack_established(const Session& victim, const Session& partner, bool behind_true_frame,
                        QapBytes input, bool claims_protection) {
  const std::string name = victim->peer_name.text;
  const std::string true_data = behind_true_frame ? "true" : "";
  const Step first = partner.output(true_data);
  const Step step = victim.input(first.frame + std::string(as_text(input)));
  const std::string expected = first.done ? true_data : "";  // else it has begun a renewal
  require(step.data.starts_with(expected));
  require(step.code != QAP_OK || claims_protection || step.data == expected);
  require(victim->peer_name.text == name);
}

void attack(const LoadedMechanism& mechanism, u8 choice, QapBytes input, bool claims_protection) {
  mechanism->clock = 0;
  mechanism->legs = (choice & kInFourLegs) != 0 ? 4 : 2;
  const i32 qop = (choice & kOnlySigned) != 0 ? QAP_QOP_INTEGRITY : QAP_QOP_PRIVACY;
  const Session client, server;
  require(QapSetQOP(client, qop, qop, qop) == QAP_OK && QapSetQOP(server, qop, qop, qop) == QAP_OK);
  require(QapSessionInitiator(client, 1, 0, "p:server") == QAP_OK);
  require(QapSessionAcceptor(server, 0) == QAP_OK);
  const Session& victim = (choice & kAtClient) != 0 ? client : server;
  const Session& partner = (choice & kAtClient) != 0 ? server : client;
  const bool behind_true_frame = (choice & kBehindTrueFrame) != 0;

  if ((choice & kInHandshake) != 0) {
    if (behind_true_frame) victim.output("first");
    const Step step = victim.input(as_text(input));
    require(step.code != QAP_OK || claims_protection || step.data.empty());
  } else {
    require(carry(client, server).ends_with("=hello"));
    if ((choice & kNearEndOfContext) != 0) mechanism->clock = mechanism->context_lifetime - 100;
    attack_established(victim, partner, behind_true_frame, input, claims_protection);
  }
  require(victim->qop.use >= qop && victim->qop.min >= qop);
  const Step next = victim.output("secret");
  require(!next.done || type_of(next.frame) >= FR_DATA_OPEN + static_cast<u32>(qop) - 1);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const u8* bytes, std::size_t size) {
  static const LoadedMechanism mechanism;
  static const i32 start = start_security(QAP_PROGRAM_PLAIN);
  static const int objects = mechanism->live_objects;
  require(start == QAP_OK);
  if (size == 0) return 0;
  const QapBytes input(bytes + 1, size - 1);
  attack(mechanism, bytes[0], input, read_frames(input));
  require(mechanism->live_objects == objects);
  return 0;
}
