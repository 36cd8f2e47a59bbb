import { fromBase64 } from '../../../../lib/chat/base64.ts';
import type { PickedNames } from '../../../../lib/chat/mentions.ts';
import { type ChatMessage, parseMessageRef } from '../../../../lib/chat/message.ts';
import { isRecord, readHexKey } from '../../../../lib/check.ts';
import { fromUtf8, toBase64, toHex, utf8 } from '../../../../lib/crypto/bytes.ts';
import { hkdfSha256 } from '../../../../lib/crypto/hash.ts';
import { openBytes, sealBytes } from '../../../../lib/crypto/secret-box.ts';
import { parseJson } from '../../../../lib/parse-json.ts';
import type { PersonStore } from '../../records/stores.ts';

/** What is kept of a draft. Its files are not. */
export type DraftText = {
  readonly text: string;
  /** Whom the writer picked from the list of names. */
  readonly picked: PickedNames;
  readonly reply: DraftReply | null;
};

/** The message that a draft answers, and how its author is called. */
export type DraftReply = Pick<ChatMessage, 'id' | 'participant' | 'thread' | 'reply'> & { readonly author: string };

/** One conversation's unsent text, kept on this device for one person. */
export interface DraftStore {
  /** What was left here; null when there is nothing, or nothing that this device can open. Only then anything is saved. */
  restore(): DraftText | null;
  /** False when the draft is not kept: the room is not, it is too long, or another window has written here since. */
  save(draft: DraftText | null): boolean;
  /** Whether the next start finds this very draft. */
  holds(draft: DraftText | null): boolean;
}

export type DraftPlace = {
  readonly roomId: string;
  /** The key with which the person is in the room. */
  readonly account: string;
  /** This device's own key for the room. Stays the caller's. */
  readonly deviceSk: Uint8Array;
  /** A conversation beside the room's own. */
  readonly channel?: string;
};

const MOST_PLAIN_BYTES = 131_072;
const LONGEST_STORED = 262_144;

const prefixOf = (roomId: string, account: string) => `quendle.draft.v1.${roomId}.${account}.`;

/** `retained` says whether this device keeps the room at all. */
export function createDraftStore(
  store: PersonStore,
  { roomId, account, deviceSk, channel }: DraftPlace,
  retained: () => boolean = () => true,
): DraftStore {
  const prefix = prefixOf(roomId, account);
  const key = hkdfSha256(deviceSk, prefix);
  const name = prefix + toHex(hkdfSha256(key, JSON.stringify([channel ?? null])).subarray(0, 16));
  /** The draft as this window last read or wrote it. */
  let known: { readonly plain: string; readonly stored: string | null } | null = null;

  function open(stored: string): string {
    const box = stored.length > LONGEST_STORED ? null : fromBase64(stored);
    if (!box) throw new Error('This is no sealed draft.');
    return fromUtf8(openBytes(box, key, utf8(name)));
  }

  return {
    restore() {
      try {
        if (!retained()) return null;
        const stored = store.get(name);
        const plain = stored === null ? '' : open(stored);
        known = { plain, stored };
        return readDraft(parseJson(plain));
      } catch {
        return null;
      }
    },
    save(draft) {
      const plain = write(draft);
      try {
        if (!known || !retained()) return false;
        const before = store.get(name);
        // what another window has written stays; what it has emptied may be written again
        if (before !== null && before !== known.stored) return false;
        if (plain === known.plain) return before === known.stored;
        const bytes = utf8(plain);
        if (bytes.length > MOST_PLAIN_BYTES) return false;
        const stored = plain === '' ? null : toBase64(sealBytes(bytes, key, utf8(name)));
        if (stored === null) store.remove(name);
        else store.set(name, stored);
        known = { plain, stored };
        return true;
      } catch {
        return false;
      }
    },
    holds(draft) {
      try {
        return known !== null && retained() && store.get(name) === known.stored && write(draft) === known.plain;
      } catch {
        return false;
      }
    },
  };
}

/** Empty when there is nothing to keep. */
function write(draft: DraftText | null): string {
  if (!draft || (draft.text === '' && !draft.reply)) return '';
  const { text, reply, picked } = draft;
  return JSON.stringify({ text, ...(reply && { reply }), mentions: [...picked] });
}

function readDraft(value: unknown): DraftText | null {
  if (!isRecord(value) || typeof value.text !== 'string' || !Array.isArray(value.mentions)) return null;
  return { text: value.text, picked: readPicked(value.mentions), reply: readReply(value.reply) };
}

function readPicked(entries: readonly unknown[]): PickedNames {
  const picked = new Map<string, string>();
  for (const entry of entries) {
    const [name, key] = Array.isArray(entry) ? entry : [];
    const participant = readHexKey(key);
    if (typeof name === 'string' && participant) picked.set(name, participant);
  }
  return picked;
}

function readReply(value: unknown): DraftReply | null {
  if (!isRecord(value)) return null;
  const { id, author = 'Somebody' } = value;
  const participant = readHexKey(value.participant);
  if (typeof id !== 'string' || !participant || typeof author !== 'string') return null;
  const [thread, reply] = [value.thread, value.reply].map((each) => parseMessageRef(each) ?? undefined);
  return { id, participant, thread, reply, author };
}
