import type { Group, SeenNumbers } from './group.ts';
import { othersIn } from './leaf.ts';
import { withHeard } from './left-epochs.ts';
import { decryptText } from './mls.ts';
import type { GroupEvent } from './types.ts';
import { readNumber } from './witness-messages.ts';

/** A text comes again when its `ack`, or the answer to its sender, was lost. The sender's device numbers texts, so each counts once. */

const NUMBER_BYTES = 8;
/** The number of texts that are remembered. As many can wait in a device's outbox. */
const NUMBERS_KEPT = 512;
const ALL = (1n << BigInt(NUMBERS_KEPT)) - 1n;

/** How long texts of an old epoch are read. A removed member has its keys, and could write there as long as it is read. */
const LAST_WORDS_SECONDS = 86_400;

/** Null for a text that this device can't read, or no longer can because it was read before. */
export async function receiveText(
  group: Group,
  now: number,
  envelope: Uint8Array,
): Promise<{ readonly group: Group; readonly events: readonly GroupEvent[] } | null> {
  const read = await decryptText(group.state, envelope);
  if (!read || read.content.length < NUMBER_BYTES) return null;
  const { state, leafId, epoch, content } = read;
  const ended = group.ended.find((each) => each.epoch === epoch);
  const isLate = ended !== undefined && now >= ended.endedAt + LAST_WORDS_SECONDS;
  if (isLate && !othersIn(state).includes(leafId)) return null;
  const seen = withNumber(group.seen.get(leafId), Number(readNumber(content, 0)));
  const body = content.slice(NUMBER_BYTES);
  const next = withHeard({ ...group, state }, leafId, epoch);
  return seen
    ? {
        group: { ...next, seen: new Map([...group.seen, [leafId, seen]]) },
        events: [{ type: 'Message', leafId, epoch, body }],
      }
    : { group: next, events: [] };
}

/** Null when the number came before, or is so old that it must have. */
export function withNumber(seen: SeenNumbers = { highest: 0, mask: 0n }, number: number): SeenNumbers | null {
  const behind = seen.highest - number;
  if (behind < 0) return { highest: number, mask: ((seen.mask << BigInt(Math.min(-behind, NUMBERS_KEPT))) | 1n) & ALL };
  // the sender chooses the number: a shift by so many bits could end in an error
  if (behind >= NUMBERS_KEPT) return null;
  const bit = 1n << BigInt(behind);
  return seen.mask & bit ? null : { ...seen, mask: seen.mask | bit };
}
