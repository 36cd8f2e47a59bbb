import type { NostrEvent } from '../../nostr/event.ts';
import type { RekeySource } from '../../room/epochs/rekey-reader.ts';
import type { EpochKey } from '../../session/kit.ts';
import { chooseRekeyWinner, rekeyEpoch } from '../epochs/winner.ts';

export type OwnRekeyRace = {
  readonly own: NostrEvent;
  /** All that relays show, whoever asked them. */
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
  /** Nobody can open the one with the lowest id, and everybody waits for a lower one. */
  | { readonly status: 'blocked' };

/**
 * How the own rekey stands beside those of the keeper's other devices. The lowest id wins. But as long as nobody can have the own one, others
 * may have gone on with any other: to come with a lower id then would divide the board.
 */
export function judgeOwnRekey({ own, candidates, isShown, source, parent }: OwnRekeyRace): RaceVerdict {
  const others = candidates.filter((event) => event.id !== own.id && rekeyEpoch(event) === parent.epoch + 1);
  const rivals = isShown ? others.filter(({ id }) => id < own.id) : others;
  const choice = chooseRekeyWinner({ candidates: rivals, source, parent });
  if (choice.status === 'winner') return { status: 'lost', winner: choice.event };
  return { status: choice.status === 'unreadable-lower' && choice.id < own.id ? 'blocked' : 'leads' };
}
