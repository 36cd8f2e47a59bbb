import { isRecord, isWholeNumber } from '../../check.ts';
import { utf8 } from '../../crypto/bytes.ts';
import { decryptNip44, encryptNip44 } from '../../crypto/nip44.ts';
import { messageOf } from '../../message-of.ts';
import type { NostrEvent, UnsignedEvent } from '../../nostr/event.ts';
import {
  BOARD_PRESENCE_KIND,
  BOARD_RECORD_KIND,
  BOARD_SNAPSHOT_KIND,
  BOARD_UPDATE_KIND,
  type BoardKind,
  MAX_CONTENT_LENGTH,
  type PayloadType,
} from '../encoding/kinds.ts';
import { type Checked, checked, must, refuse } from './checked.ts';

/** What stands at the beginning of every sealed text, in this order. */
export type BoardEnvelope = {
  readonly v: 1;
  readonly t: PayloadType;
  /** The board, its epoch, and when this was made. */
  readonly b: string;
  readonly e: number;
  readonly at: number;
};

/** What a device sends with everything: the person's word for it, and its own for the key that signs. */
export type SenderProof = { readonly cred: NostrEvent; readonly cert: NostrEvent };

/** The payload's own fields are still unchecked, and so are those of the proof. */
export type OpenedContent = BoardEnvelope & { readonly [field: string]: unknown };

type KindForm = {
  readonly types: readonly PayloadType[];
  /** The lifetime of the event in seconds. Without one, relays keep it for good. */
  readonly lifetime?: number;
};

const DAY_SECONDS = 24 * 60 * 60;

const FORMS: Readonly<Record<BoardKind, KindForm>> = {
  [BOARD_UPDATE_KIND]: { types: ['u', 'm', 'x'], lifetime: 90 * DAY_SECONDS },
  [BOARD_SNAPSHOT_KIND]: { types: ['s'], lifetime: 400 * DAY_SECONDS },
  [BOARD_RECORD_KIND]: { types: ['r'] },
  [BOARD_PRESENCE_KIND]: { types: ['p'] },
};

/** A text is filled up to one of these lengths, so that its own tells little. */
const PADDED_BYTES = [2048, 4096, 8192, 16_384, 32_768];
const PRESENCE_BYTES = 2048;

/** The sealed text of the smallest padding. */
const MAX_PRESENCE_LENGTH = 2820;

export function boardEventTags(kind: BoardKind, scopeId: string, createdAt: number): readonly (readonly string[])[] {
  const { lifetime } = FORMS[kind];
  return [['d', scopeId], ...(lifetime ? [['expiration', String(createdAt + lifetime)]] : [])];
}

/** Makes an event that the device's key on the board is to sign, never the person. */
export const boardEventTemplate = (
  kind: BoardKind,
  scopeId: string,
  createdAt: number,
  content: string,
): UnsignedEvent => ({ kind, created_at: createdAt, tags: boardEventTags(kind, scopeId, createdAt), content });

/** Seals a payload. Only tests hand in a nonce. */
export function sealBoardEnvelope(
  { v, t, b, e, at }: BoardEnvelope,
  payload: object,
  { cred, cert }: SenderProof,
  conversationKey: Uint8Array,
  nonce?: Uint8Array,
): string {
  const text = JSON.stringify({ v, t, b, e, at, ...payload, cred, cert, z: '' });
  const { length } = utf8(text);
  const padded = PADDED_BYTES.find((bytes) => bytes >= length);
  if (!padded) throw new Error(`payload of ${length} bytes exceeds the largest padding bucket (32768)`);
  const whole = `${text.slice(0, -'"}'.length)}${'0'.repeat(padded - length)}"}`;
  return encryptNip44(whole, conversationKey, nonce);
}

/** Never throws. Says nothing about who wrote it: that takes `checkBoardEvent`. */
export function decodeBoardContent(content: string, conversationKey: Uint8Array, kind: number): Checked<OpenedContent> {
  return checked(() => {
    const form = FORMS[kind as BoardKind] as KindForm | undefined;
    must(form !== undefined, 'unknown board event kind');
    const isPresence = kind === BOARD_PRESENCE_KIND;
    const longest = isPresence ? MAX_PRESENCE_LENGTH : MAX_CONTENT_LENGTH;
    must(content.length <= longest, 'content exceeds the maximum length for its kind');

    const text = attempt('NIP-44 decrypt failed', () => decryptNip44(content, conversationKey));
    const { length } = utf8(text);
    must(!isPresence || length === PRESENCE_BYTES, 'presence plaintext must be exactly the 2048 bucket');
    must(PADDED_BYTES.includes(length), `decrypted length ${length} is not one of the padding buckets`);

    const opened = attempt<unknown>('invalid JSON', () => JSON.parse(text));
    must(isRecord(opened), 'payload is not a JSON object');
    const { v, t, b, e, at, z } = opened;
    must(typeof z === 'string', 'z is missing or not a string');
    if (!/^0*$/.test(z)) refuse(`z is not all zeros: ${JSON.stringify(z)}`);
    must(v === 1, 'v must be 1');
    const type = form.types.find((each) => each === t);
    must(type !== undefined, `t (${t}) is not valid for this kind`);
    must(typeof b === 'string', 'b must be a string');
    must(isWholeNumber(e), 'e must be a safe integer');
    must(isWholeNumber(at), 'at must be a safe integer');
    return { ...opened, v, t: type, b, e, at };
  });
}

function attempt<T>(failure: string, work: () => T): T {
  try {
    return work();
  } catch (error) {
    return refuse(`${failure}: ${messageOf(error)}`);
  }
}
