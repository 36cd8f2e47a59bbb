import type { Clock } from '../../flow/clock.ts';
import type { Transport } from '../../nostr/transport.ts';
import type { KeptPosting } from '../../quiet/posting.ts';
import { openQuietRoomTransport } from '../../quiet/quiet-transport.ts';
import type { RoomPolicy } from '../../room/access/room-policy.ts';

/**
 * A program's last wraps in a quiet room. They are stored, so that relays never see two wraps where one is due, even after a
 * restart.
 */
export type QuietPosting = { readonly kept: KeptPosting | null; keep(posting: KeptPosting): void };

export type QuietLineNeeds = {
  readonly policy: RoomPolicy;
  readonly participant: string;
  readonly posting: QuietPosting;
  readonly clock: Clock;
  /** Returns a fraction from 0 up to, but not including, 1. */
  readonly random: () => number;
  isOwnDevice(device: string): boolean;
};

/** A question and its answer may take ten minutes each, because every device sends once in five minutes, at a random moment. */
export const QUIET_PATIENCE_SECONDS = 3600;

/** Throws when the program's messages would reach no member, or would show relays what the quiet room hides. */
export function checkQuiet(policy: RoomPolicy | null | undefined, participant: string, isKept: boolean): void {
  if (!policy?.quiet) return;
  if (!isKept) throw new Error('this is a quiet room, which this program cannot enter');
  if (!policy.members?.includes(participant)) {
    throw new Error('this is a quiet room, which lists its people, and this program is none of them');
  }
}

/** The relays of a quiet room, in the form in which a program uses them. Closing this closes them as well. */
export const openQuietLine = (relays: Transport, { posting, ...room }: QuietLineNeeds): Transport =>
  openQuietRoomTransport(relays, {
    policy: room.policy,
    participant: room.participant,
    isPaired: false,
    clock: room.clock,
    random: room.random,
    kept: posting.kept,
    keep: posting.keep,
    // no other program sends in its place
    reserved: () => [],
    isOwnDevice: room.isOwnDevice,
  });
