import { type NostrEvent, tagValue } from '../../nostr/event.ts';
import type { RekeySource } from '../../room/epochs/rekey-reader.ts';
import { decodeRekeyEnvelope, type EpochKey, isRekeyCandidate, type StrictRekey } from '../../session/kit.ts';
import type { BoardHold } from '../ports.ts';

export type RekeyChoice =
  | { readonly status: 'winner'; readonly event: NostrEvent; readonly notice: StrictRekey['notice'] }
  /** The other devices may follow this rekey, so no other one may be followed. */
  | { readonly status: 'unreadable-lower'; readonly id: string }
  | { readonly status: 'later-only'; readonly epochs: readonly number[] }
  | { readonly status: 'none' };

export type RekeyRace = {
  /** The authentic rekeys among which to choose. */
  readonly candidates: readonly NostrEvent[];
  readonly source: RekeySource;
  /** The key of the epoch that is to end. */
  readonly parent: EpochKey;
  /** The id of the rekey that was already followed: only one with a lower id counts then. */
  readonly installedWinnerId?: string | undefined;
};

/** The epochs that a device holds of a board. */
export type EpochStanding = {
  readonly firstHeldEpoch: number;
  readonly currentEpoch: number;
  /** The id of the rekey that opened each epoch. */
  readonly winners: ReadonlyMap<number, string>;
};

const MOST_RECIPIENTS = 160;
const MOST_REMOVED = 16;

/**
 * Chooses among rekeys for the same epoch, which two devices of the keeper may have made at once. The lowest id wins, on every device
 * alike. So only that one is opened, and when it doesn't open, the keeper has to make one with a lower id.
 */
export function chooseRekeyWinner({ candidates, source, parent, installedWinnerId }: RekeyRace): RekeyChoice {
  const counting = candidates.filter(
    (event) => isRekeyCandidate(event, source) && (installedWinnerId === undefined || event.id < installedWinnerId),
  );
  const lowest = counting.filter((event) => rekeyEpoch(event) === parent.epoch + 1).sort(byId)[0];
  if (lowest) {
    const rekey = openRekeyEnvelope(lowest, source, parent);
    return rekey
      ? { status: 'winner', event: lowest, notice: rekey.notice }
      : { status: 'unreadable-lower', id: lowest.id };
  }
  const later = new Set(counting.map(rekeyEpoch).filter((epoch) => epoch > parent.epoch));
  if (later.size === 0 || installedWinnerId !== undefined) return { status: 'none' };
  return { status: 'later-only', epochs: [...later].sort((a, b) => a - b) };
}

/** Opens the public part of a rekey. Null for a damaged one, and for one that names more than a board can have. */
export function openRekeyEnvelope(event: NostrEvent, source: RekeySource, parent: EpochKey): StrictRekey | null {
  const rekey = decodeRekeyEnvelope(event, source, parent);
  const isWithin = rekey && rekey.sealedKeys.size <= MOST_RECIPIENTS && rekey.notice.removed.length <= MOST_REMOVED;
  return isWithin ? rekey : null;
}

/** Whether a rekey leads on from where the device stands, or should have been followed in place of another one. */
export function isRekeyNews(event: NostrEvent, { firstHeldEpoch, currentEpoch, winners }: EpochStanding): boolean {
  const epoch = rekeyEpoch(event);
  const winner = winners.get(epoch);
  return epoch > currentEpoch || (epoch >= firstHeldEpoch && (winner === undefined || event.id < winner));
}

/** Decides whether the known rekeys keep this device from sending. */
export function judgeRekeyObservations(rekeys: readonly NostrEvent[], standing: EpochStanding): BoardHold | null {
  const { firstHeldEpoch, currentEpoch } = standing;
  const epochs = rekeys.filter((event) => isRekeyNews(event, standing)).map(rekeyEpoch);
  const rivals = epochs.filter((epoch) => epoch <= currentEpoch);
  // this device can't open rekeys from before the epoch in which it joined
  if (rivals.includes(firstHeldEpoch)) return { reason: 'fork-at-checkpoint' };
  if (rivals.length > 0) return { reason: 'competing-epoch' };
  return epochs.length > 0 ? { reason: 'later-epoch' } : null;
}

/** The epoch that a rekey opens. For events that have passed `isRekeyCandidate`. */
export const rekeyEpoch = (event: NostrEvent): number => Number(tagValue(event, 'epoch'));

const byId = (a: NostrEvent, b: NostrEvent) => (a.id < b.id ? -1 : 1);
