import { nowSeconds } from '../flow/clock.ts';
import { createListeners } from '../flow/listeners.ts';
import type { NostrEvent } from '../nostr/event.ts';
import type { RoomPolicy } from '../room/access/room-policy.ts';
import { admissionCancelled } from '../room/errors.ts';
import type { ScopeKey } from '../room/room-keys.ts';
import { type CallDescriptor, openCallDescriptor, sealCallDescriptor } from '../room/wire/call-descriptor.ts';
import type { Membership } from './membership.ts';
import type { SessionContext, SessionVoice } from './session-context.ts';

/** The servers that devices offer for the room's calls. */
export type CallDescriptors = {
  offer(servers: Partial<Pick<CallDescriptor, 'forwarders' | 'iceServers' | 'wirrel'>>): Promise<void>;
  /** The newest offer of each device, the latest first. */
  all(): readonly CallDescriptor[];
  onChange(listener: () => void): () => void;
};

export type DescriptorsNeeds = {
  readonly voice: SessionVoice;
  readonly policy?: RoomPolicy | undefined;
  readonly membership: Membership;
};

type Offer = { readonly descriptor: CallDescriptor; readonly eventId: string };

const MOST_DEVICES = 256;

export function createCallDescriptors(
  context: SessionContext,
  needs: DescriptorsNeeds,
): CallDescriptors & { hear(event: NostrEvent, epoch: ScopeKey): void; close(): void } {
  const { clock, roomId, device, host } = context;
  const { voice, policy, membership } = needs;
  const { participant, deviceSk, expiresAt } = voice;
  const offers = new Map<string, Offer>();
  const listeners = createListeners('room session');

  return {
    async offer(servers) {
      const { forwarders = [], iceServers = [], wirrel } = host.copy(servers);
      const credential = voice.credential();
      if (!credential) throw new Error('join the room before publishing its descriptor');
      if (!context.live()) throw admissionCancelled();
      const own = { device, participant, credential, forwarders, iceServers, wirrel, updatedAt: nowSeconds(clock) };
      await voice.publish(sealCallDescriptor(own, { epoch: voice.epoch(), deviceSk, expiresAt }));
    },
    all: () =>
      [...offers.values()]
        .filter(({ descriptor }) => !membership.removed.has(descriptor.participant))
        .sort((a, b) => (isLater(a, b) ? -1 : 1))
        .map(({ descriptor }) => descriptor),
    onChange: listeners.add,
    hear(event, epoch) {
      // the transport has checked the event's own signature
      const opening = { roomId, epoch, now: nowSeconds(clock), policy, verify: () => true };
      const descriptor = openCallDescriptor(event, opening);
      if (!descriptor || membership.removed.has(descriptor.participant)) return;
      const held = offers.get(descriptor.device);
      if (held ? !isLater({ descriptor, eventId: event.id }, held) : offers.size >= MOST_DEVICES) return;
      offers.set(descriptor.device, { descriptor, eventId: event.id });
      listeners.tell();
    },
    close: listeners.clear,
  };
}

/** All devices must choose the same offer, also between two offers of one second. */
const isLater = (a: Offer, b: Offer): boolean =>
  a.descriptor.updatedAt > b.descriptor.updatedAt ||
  (a.descriptor.updatedAt === b.descriptor.updatedAt && a.eventId > b.eventId);
