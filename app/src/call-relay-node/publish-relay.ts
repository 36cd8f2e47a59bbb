import type { CallAccess } from '../../../lib/call-relay-node/call-access.ts';
import type { Clock } from '../../../lib/flow/clock.ts';
import type { Life } from '../../../lib/flow/life.ts';
import { createTimer } from '../../../lib/flow/timer.ts';
import type { RoomSession } from '../../../lib/session/room-session.ts';

export type PublishNeeds = {
  readonly clock: Clock;
  readonly descriptors: RoomSession['descriptors'];
  /** The relay that this device names to the room at this moment. */
  relay(): CallAccess | null;
};

const APART_MS = 1000;

/** Names a call relay to the room, in the call descriptor of this device. */
export function createRelayPublishing(life: Life, { clock, descriptors, relay }: PublishNeeds) {
  const due = createTimer(clock, () => void publish());
  let publishedAt = Number.NEGATIVE_INFINITY;
  life.onClose(due.stop);

  async function publish(): Promise<void> {
    const wirrel = relay();
    if (!wirrel || !life.current()) return;
    publishedAt = clock.steadyMs();
    const [newest] = descriptors.all();
    const { forwarders, iceServers } = newest ?? {};
    const offer = { ...(forwarders && { forwarders }), ...(iceServers && { iceServers }), wirrel };
    await descriptors.offer(offer).catch(() => {}); // the next newcomer is a reason to publish again
  }

  return {
    publish,
    /** Names the relay again for newcomers. Several who come together get one descriptor. */
    publishSoon(): void {
      if (relay()) due.setOnce(Math.max(0, publishedAt + APART_MS - clock.steadyMs()));
    },
  };
}
