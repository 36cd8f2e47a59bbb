import { createFakeClock, type FakeClock } from '../../testing/fake-clock.ts';
import { createMemoryRelay, type MemoryRelay } from '../../testing/memory-relay.ts';
import { publicKeyOf } from '../crypto/nostr-keys.ts';
import { type Clock, nowSeconds } from '../flow/clock.ts';
import { signEvent } from '../nostr/event.ts';
import { KINDS } from '../room/kinds.ts';
import { deriveEpoch, deriveRoom } from '../room/room-keys.ts';
import { type ConversationLog, type ConversationLogOptions, createConversationLog } from './conversation-log.ts';

/** For tests: a room as its conversations see it, without the session that follows its keys. */
export type LogRoom = { readonly relay: MemoryRelay; readonly clock: FakeClock };

export const DAY = 86_400;
const rep = (byte: number) => new Uint8Array(32).fill(byte);
export const { roomId, roomKey } = deriveRoom(rep(1));
export const epoch = { id: roomId, key: roomKey };
/** The keys of a later epoch. */
export const keysOf = (secret: number) => deriveEpoch({ epoch: 1, secret: rep(secret) });

export const createRoom = (): LogRoom => ({ relay: createMemoryRelay(), clock: createFakeClock() });

/** A person with one device. Both have keys of their own. */
export function createWriter(clock: Clock, number: number, name: string, lifetime = 90 * DAY) {
  const deviceSk = rep(number + 100);
  const tags = [
    ['d', roomId],
    ['device', publicKeyOf(deviceSk)],
    ['expiration', String(nowSeconds(clock) + lifetime)],
  ];
  const terms = { kind: KINDS.CREDENTIAL, created_at: nowSeconds(clock), tags, content: '' };
  return { credential: signEvent(terms, rep(number)), deviceSk, name };
}

export const openLog = ({ relay, clock }: LogRoom, options: Partial<ConversationLogOptions> = {}) =>
  createConversationLog({ transport: relay.connect(), clock, roomId, epoch, ...options });

export const texts = (log: ConversationLog) => log.messages().map(({ text }) => text);

/** The clock of a device that is this many seconds ahead of the others. */
export const clockAhead = (clock: Clock, seconds: number): Clock => ({
  ...clock,
  nowMs: () => clock.nowMs() + seconds * 1000,
});
