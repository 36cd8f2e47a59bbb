import type { Clock } from '../../flow/clock.ts';
import type { Transport } from '../../nostr/transport.ts';
import type { KeptPosting } from '../../quiet/posting.ts';
import { openQuietRoomTransport } from '../../quiet/quiet-transport.ts';
import type { RoomPolicy } from '../../room/access/room-policy.ts';

/** What a program has sent last in a quiet room. It outlives the program, so that relays never see two wraps where one is due. */
export type QuietPosting = { readonly kept: KeptPosting | null; keep(posting: KeptPosting): void };

export type QuietLineNeeds = {
  readonly policy: RoomPolicy;
  readonly participant: string;
  readonly posting: QuietPosting;
  readonly clock: Clock;
  /** From 0 to below 1. */
  readonly random: () => number;
  isOwnDevice(device: string): boolean;
};

/** Question and answer may take ten minutes each: everybody sends once in five, at a moment that chance chooses. */
export const QUIET_PATIENCE_SECONDS = 3600;

/** Throws where what the program says would reach nobody, or show the relays what people hide from them there. */
export function checkQuiet(policy: RoomPolicy | null | undefined, participant: string, isKept: boolean): void {
  if (!policy?.quiet) return;
  if (!isKept) throw new Error('this is a quiet room, which this program cannot enter');
  if (!policy.members?.includes(participant)) {
    throw new Error('this is a quiet room, which lists its people, and this program is none of them');
  }
}

/** The relays of a quiet room, as a program speaks over them. It closes them with itself. */
export const openQuietLine = (relays: Transport, { posting, ...room }: QuietLineNeeds): Transport =>
  openQuietRoomTransport(relays, {
    policy: room.policy,
    participant: room.participant,
    isPaired: false,
    clock: room.clock,
    random: room.random,
    kept: posting.kept,
    keep: posting.keep,
    // nobody else sends in its place
    reserved: () => [],
    isOwnDevice: room.isOwnDevice,
  });
