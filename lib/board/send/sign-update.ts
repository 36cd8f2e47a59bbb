import { fromUtf8, toHex, wipe } from '../../crypto/bytes.ts';
import { sha256 } from '../../crypto/hash.ts';
import { type NostrEvent, readEvent } from '../../nostr/event.ts';
import { parseJson } from '../../parse-json.ts';
import { BOARD_UPDATE_KIND, MAX_PARTS, MAX_UPDATE_BYTES } from '../encoding/kinds.ts';
import { boardScope } from '../encoding/scope.ts';
import type { BoardActivity } from '../session/activity.ts';
import { updatePayload } from '../wire/build-payloads.ts';
import { checkBoardEvent } from '../wire/check-event.ts';
import { splitIntoParts } from '../wire/parts.ts';
import { checkWholeUpdate, type UpdatePart } from '../wire/payloads.ts';
import { reassembleUpdateParts } from '../wire/whole-parts.ts';
import { type PartsSigner, signParts, type UnsentPart } from './sign-parts.ts';

/** An edit with the counters of its client ids, in rising order. */
export type OwnUpdate = { readonly bytes: Uint8Array; readonly k: readonly number[] };

/** The largest event that relays take. */
const MOST_EVENT_BYTES = 65_536;

const UPDATES = { kind: BOARD_UPDATE_KIND, scope: 'update', type: 'u', what: 'update' } as const;

/** The events in which an edit travels. */
export function signUpdateParts(signer: PartsSigner, { bytes, k }: OwnUpdate): readonly UnsentPart[] {
  if (bytes.length > MAX_UPDATE_BYTES) throw new Error('Update exceeds the multipart bound');
  const sh = toHex(sha256(bytes));
  const whole = checkWholeUpdate(bytes, { k, sh }, signer.activity);
  if (!whole.ok) throw new Error(whole.reason);
  const parts = splitIntoParts(bytes, MAX_PARTS.u);
  return signParts(
    signer,
    UPDATES,
    parts.map((part) => updatePayload(k, sh, part)),
  );
}

/** Reads the events as other devices will. Throws unless they are this person's, and bring exactly this edit. */
export function checkSenderVariantParts(
  { boardId, device, person, epochKeys: epoch, rekeyCreatedAt }: BoardActivity,
  parts: readonly UnsentPart[],
  { bytes, k }: OwnUpdate,
  now: number,
): void {
  const ids = new Set(parts.map(({ eventId }) => eventId));
  if (parts.length === 0 || parts.length > MAX_PARTS.u || ids.size !== parts.length) {
    throw new Error('Invalid sender variant parts');
  }
  const scope = boardScope(epoch, boardId, 'update');
  const expected = { kind: BOARD_UPDATE_KIND, boardId, epoch, scope, rekeyCreatedAt, now } as const;

  function read(part: UnsentPart): UpdatePart & { readonly device: string } {
    const event = readSignedBytes(part.bytes);
    if (!event) throw new Error('Invalid signed sender part');
    if (event.id !== part.eventId || event.created_at !== part.createdAt) {
      throw new Error('Signed sender part identity changed');
    }
    const checked = checkBoardEvent(event, expected);
    const isOwn = checked.status === 'accepted' && checked.device === device && checked.participant === person;
    if (!isOwn || checked.type !== 'u') throw new Error('Signed sender part failed authenticated policy');
    return { ...checked.payload, device };
  }

  try {
    const whole = reassembleUpdateParts(parts.map(read), { boardId, device });
    const isSame = whole.ok && whole.value.k.join() === k.join() && isEqual(whole.value.yBytes, bytes);
    if (!isSame) throw new Error('Signed sender parts do not cover the selected update');
  } finally {
    wipe(scope.key);
  }
}

/** Null for anything but an event as this device keeps it. */
export function readSignedBytes(bytes: Uint8Array): NostrEvent | null {
  if (bytes.length > MOST_EVENT_BYTES) return null;
  try {
    return readEvent(parseJson(fromUtf8(bytes)));
  } catch {
    return null;
  }
}

const isEqual = (a: Uint8Array, b: Uint8Array) => a.length === b.length && a.every((byte, index) => byte === b[index]);
