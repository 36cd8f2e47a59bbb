import { isMessageId, isRecord } from '../../../../lib/check.ts';
import { toHex } from '../../../../lib/crypto/bytes.ts';
import { hkdfSha256 } from '../../../../lib/crypto/hash.ts';
import { type NostrEvent, tagValue } from '../../../../lib/nostr/event.ts';
import { parseJson } from '../../../../lib/parse-json.ts';
import { LABELS } from '../../../../lib/room/labels.ts';
import type { PeerEncryption } from '../../../../obrin-login/src/signer.ts';

/** How far somebody has read: the newest message that they saw. */
export type ReadMark = {
  /** When it was sent, in whole seconds. */
  readonly at: number;
  /** Which one it was, of those sent in that second. */
  readonly id?: string | undefined;
};

/** By channel; the empty name stands for the room as a whole. */
export type ReadPositions = ReadonlyMap<string, ReadMark>;

export const READ_POSITION_KIND = 30078;
export const READ_POSITION_LABEL = 'quendle.read.v1';

const MAX_CHANNEL_NAME_LENGTH = 64;

/** Names a room's read position without telling relays which room it is. */
export const readPositionId = (roomKey: Uint8Array): string => toHex(hkdfSha256(roomKey, LABELS.readPositionId));

export function readPositionText(roomId: string, positions: ReadPositions): string {
  const sorted = [...positions].sort(([a], [b]) => (a < b ? -1 : 1));
  const read = Object.fromEntries(sorted.map(([channel, { at, id }]) => [channel, { at, id }]));
  return JSON.stringify({ v: 1, room: roomId, read });
}

/**
 * Asks the person's signer. Null for anything but a read position of that person in that room. `id` is what `readPositionId`
 * gives.
 */
export async function decodeReadPositions(
  event: NostrEvent,
  { roomId, id }: { readonly roomId: string; readonly id: string },
  { pubkey, nip44 }: { readonly pubkey: string; readonly nip44: Pick<PeerEncryption, 'decrypt'> },
): Promise<ReadPositions | null> {
  if (event.kind !== READ_POSITION_KIND || event.pubkey !== pubkey) return null;
  if (tagValue(event, 'd') !== id || tagValue(event, 'l') !== READ_POSITION_LABEL) return null;
  const body = parseJson(await nip44.decrypt(pubkey, event.content));
  if (!isRecord(body) || body.v !== 1 || body.room !== roomId || !isRecord(body.read)) return null;
  return new Map(
    Object.entries(body.read).flatMap(([channel, value]) => {
      const mark = channel.length <= MAX_CHANNEL_NAME_LENGTH ? readMark(value) : null;
      return mark ? [[channel, mark]] : [];
    }),
  );
}

function readMark(value: unknown): ReadMark | null {
  if (!isRecord(value) || !Number.isSafeInteger(value.at) || Number(value.at) < 0) return null;
  if (value.id !== undefined && !isMessageId(value.id)) return null;
  return { at: Number(value.at), id: value.id };
}

const isAhead = (a: ReadMark, b: ReadMark | undefined): boolean =>
  !b || a.at > b.at || (a.at === b.at && (a.id ?? '') > (b.id ?? ''));

/** `ahead`: some mark of the second is ahead of the first. */
export function mergePositions(
  positions: ReadPositions,
  others: ReadPositions,
): { readonly merged: ReadPositions; readonly ahead: boolean } {
  const newer = [...others].filter(([channel, mark]) => isAhead(mark, positions.get(channel)));
  return { merged: new Map([...positions, ...newer]), ahead: newer.length > 0 };
}
