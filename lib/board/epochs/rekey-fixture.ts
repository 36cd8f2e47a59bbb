import type { NostrEvent } from '../../nostr/event.ts';
import type { Rekey } from '../../room/epochs/rekey-writer.ts';
import { deriveEpoch, type EpochKey, encodeRekeyEvent } from '../../session/kit.ts';
import { AUTHORITY } from '../record/record-fixture.ts';
import { countingBytes, NOW } from '../wire/wire-fixture.ts';

export const epochKeys = (epoch: number, firstByte = 0): EpochKey =>
  deriveEpoch({ epoch, secret: countingBytes(firstByte) });

export const SOURCE = { roomId: epochKeys(0).id, authority: AUTHORITY };

/** What the secret of the epoch after is, in all of them. */
export const NEXT_SECRET = countingBytes(100);

export type RekeyChanges = Partial<Pick<Rekey, 'removed' | 'closed' | 'now'>> & {
  /** Public keys. */
  readonly to?: readonly string[];
  /** Rekeys between whose ids this one is to come. */
  readonly below?: NostrEvent;
  readonly above?: NostrEvent;
};

/** A new key for the test board, by its keeper. */
export function rekeyAfter(parent: EpochKey, changes: RekeyChanges = {}): NostrEvent {
  const { to = [], below, above, removed = [], closed, now = NOW } = changes;
  // a later date gives another id, also where nothing is really sealed
  for (let at = now; ; at++) {
    const event = encodeRekeyEvent({
      roomId: SOURCE.roomId,
      authoritySk: new Uint8Array(32).fill(3),
      current: parent,
      next: { epoch: parent.epoch + 1, secret: NEXT_SECRET },
      recipients: to.map((device) => ({ device })),
      removed,
      closed,
      now: at,
    });
    if ((!below || event.id < below.id) && (!above || event.id > above.id)) return event;
  }
}
