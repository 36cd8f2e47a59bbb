import { fromBase64 } from '../../chat/base64.ts';
import { hasOnly, isHexKey, isRecord, isWholeNumber } from '../../check.ts';
import { fromUtf8, randomBytes, toBase64, utf8, wipe } from '../../crypto/bytes.ts';
import { openBytes, sealBytes } from '../../crypto/secret-box.ts';
import { parseJson } from '../../parse-json.ts';
import type { BoardPerson } from '../ports.ts';
import { isStashServerList, MAX_STASH_BYTES } from './servers.ts';

/** The key that opens the person's saved list. It travels in their manifest, encrypted to themselves. Each caller wipes it. */
export type VaultKey = { readonly key: Uint8Array; readonly wrapped: string };

/** Where the list lies. */
export type SavedItem = {
  readonly kind: 'board-list';
  readonly name: string;
  readonly blobHash: string;
  /** The size of the sealed list in bytes. */
  readonly size: number;
  /** Seconds. */
  readonly updated: number;
  /** Older ones name none: then the list lies where the person keeps their files. */
  readonly servers?: readonly string[];
};

export type Vault = {
  /** Asks the signer only for another key than before. Makes one when there is none yet. */
  open(wrapped: string | null): Promise<VaultKey>;
  close(): void;
};

const KEY_BYTES = 32;
const MOST_INDEX_BYTES = 16_384;
const LONGEST_NAME = 160;
const ITEM_FIELDS = ['kind', 'name', 'blobHash', 'size', 'updated', 'servers'];
const INDEX = utf8('plosket/v1/saved-list-index');

export function createVault({ pubkey, signer }: Pick<BoardPerson, 'pubkey' | 'signer'>): Vault {
  let opened: VaultKey | null = null;
  let isClosed = false;
  return {
    async open(wrapped) {
      if (!opened || (wrapped !== null && wrapped !== opened.wrapped)) {
        const next = wrapped === null ? await makeKey(pubkey, signer) : await openKey(pubkey, signer, wrapped);
        if (isClosed) return next;
        wipe(opened?.key);
        opened = next;
      }
      return { key: opened.key.slice(), wrapped: opened.wrapped };
    },
    close() {
      isClosed = true;
      wipe(opened?.key);
      opened = null;
    },
  };
}

export const sealIndex = (item: SavedItem, { key }: VaultKey): string =>
  toBase64(sealBytes(utf8(JSON.stringify([item])), key, INDEX));

export function openIndex(entries: string, { key }: VaultKey): SavedItem {
  const index = readIndex(entries, key);
  if (!Array.isArray(index) || index.length !== 1) {
    throw new Error('Recovery requires exactly one board-list descriptor');
  }
  const [item] = index;
  if (!isSavedItem(item)) throw new Error('Invalid recovery descriptor');
  if (item.servers !== undefined && !isStashServerList(item.servers)) throw new Error('Invalid recovery servers');
  return item;
}

async function makeKey(pubkey: string, { nip44 }: BoardPerson['signer']): Promise<VaultKey> {
  const key = randomBytes(KEY_BYTES);
  return { key, wrapped: await nip44.encrypt(pubkey, toBase64(key)) };
}

async function openKey(pubkey: string, { nip44 }: BoardPerson['signer'], wrapped: string): Promise<VaultKey> {
  const key = fromBase64(await nip44.decrypt(pubkey, wrapped));
  if (key?.length !== KEY_BYTES) throw new Error('Invalid recovery vault key');
  return { key, wrapped };
}

function readIndex(entries: string, key: Uint8Array): unknown {
  const box = fromBase64(entries);
  if (!box) throw new Error('stash: existing manifest is missing or invalid');
  const bytes = openBytes(box, key, INDEX);
  if (bytes.length > MOST_INDEX_BYTES) throw new Error('Recovery index exceeds its bound');
  return parseJson(fromUtf8(bytes));
}

function isSavedItem(value: unknown): value is SavedItem {
  if (!isRecord(value) || !hasOnly(value, ITEM_FIELDS) || value.kind !== 'board-list') return false;
  const { name, blobHash, size, updated } = value;
  if (typeof name !== 'string' || name.length > LONGEST_NAME || !isHexKey(blobHash)) return false;
  return isWholeNumber(size) && size >= 1 && size <= MAX_STASH_BYTES && isWholeNumber(updated) && updated >= 0;
}
