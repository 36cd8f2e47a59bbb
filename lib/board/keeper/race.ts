import type { NostrEvent } from '../../nostr/event.ts';
import type { RekeySource } from '../../room/epochs/rekey-reader.ts';
import type { EpochKey } from '../../session/kit.ts';
import { chooseRekeyWinner, rekeyEpoch } from '../epochs/winner.ts';

export type OwnRekeyRace = {
  readonly own: NostrEvent;
  /** All rekeys that relays show, whichever part has asked for them. */
  readonly candidates: readonly NostrEvent[];
  /** Whether any relay still shows the own one. */
  readonly isShown: boolean;
  readonly source: RekeySource;
  /** The epoch that it ends. */
  readonly parent: EpochKey;
};

export type RaceVerdict =
  | { readonly status: 'leads' }
  | { readonly status: 'lost'; readonly winner: NostrEvent }
  /** No device can open the rekey with the lowest id, and all of them wait for a lower one. */
  | { readonly status: 'blocked' };

/**
 * Compares this device's rekey with those of the keeper's other devices. The lowest id wins. But as long as no relay can have this one,
 * other members may have gone on with any other: a lower id that came then would divide the board.
 */
export function judgeOwnRekey({ own, candidates, isShown, source, parent }: OwnRekeyRace): RaceVerdict {
  const others = candidates.filter((event) => event.id !== own.id && rekeyEpoch(event) === parent.epoch + 1);
  const rivals = isShown ? others.filter(({ id }) => id < own.id) : others;
  const choice = chooseRekeyWinner({ candidates: rivals, source, parent });
  if (choice.status === 'winner') return { status: 'lost', winner: choice.event };
  return { status: choice.status === 'unreadable-lower' && choice.id < own.id ? 'blocked' : 'leads' };
}
