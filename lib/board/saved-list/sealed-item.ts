import { toHex, wipe } from '../../crypto/bytes.ts';
import { sha256 } from '../../crypto/hash.ts';
import { openEnvelope, sealEnvelope } from '../../files/envelope.ts';
import type { Attempt } from '../../flow/attempt.ts';
import { nowSeconds } from '../../flow/clock.ts';
import type { StashManifest } from '../relays/stash-manifest.ts';
import { type BoardList, decodeBoardList, encodeBoardList } from './board-list.ts';
import type { SealedList } from './journal.ts';
import { createStashBlossomTransport, type StashTransportNeeds } from './servers.ts';
import { openIndex, sealIndex, type Vault, type VaultKey } from './vault.ts';

/** The person's list on file servers, which see neither whose it is nor, but roughly, how long. */
export type StoredList = {
  read(attempt: Attempt, manifest: StashManifest): Promise<ReadList>;
  /** Gives what the next manifest has to say. `wrappedVaultKey`: that of the one before. */
  write(attempt: Attempt, list: BoardList, wrappedVaultKey: string | null): Promise<Omit<StashManifest, 'v'>>;
  /** Opens the list on each of its servers, since many drop what is not opened, and gives it back to those that have lost it. */
  lookAfter(attempt: Attempt, sealed: SealedList): Promise<void>;
};

type ReadList = {
  /** Null when every server has lost it. */
  readonly list: BoardList | null;
  readonly servers: readonly string[];
  readonly sealed: SealedList | null;
};

type StoredListNeeds = Omit<StashTransportNeeds, 'signal'> & { readonly vault: Vault };

/** `servers`: where it is written, and read when the manifest names none. */
export function createStoredList({ vault, servers, database, clock, fetch, timeoutMs }: StoredListNeeds): StoredList {
  const transport = ({ signal }: Attempt, at: readonly string[]) =>
    createStashBlossomTransport({ servers: at, database, clock, fetch, signal, ...(timeoutMs && { timeoutMs }) });

  async function withKey<T>(attempt: Attempt, wrapped: string | null, work: (vaultKey: VaultKey) => Promise<T>) {
    const vaultKey = await attempt.step(() => vault.open(wrapped));
    try {
      return await work(vaultKey);
    } finally {
      wipe(vaultKey.key);
    }
  }

  return {
    read: (attempt, { wrappedVaultKey, entries }) =>
      withKey(attempt, wrappedVaultKey, async (vaultKey) => {
        const item = openIndex(entries, vaultKey);
        const at = item.servers ?? servers;
        const frame = at.length > 0 && (await attempt.step(() => transport(attempt, at).get(item.blobHash)));
        // the list may lie elsewhere: a device that took it for lost would write a shorter one in its place
        if (!frame && !item.servers) throw new Error('Choose the file server used to save your board list');
        if (!frame) return { list: null, servers: at, sealed: null };
        return { list: openStashFrame(frame, vaultKey.key), servers: at, sealed: { entries, servers: at, frame } };
      }),
    async write(attempt, list, wrappedVaultKey) {
      if (servers.length === 0) throw new Error('Choose a file server before saving your board list');
      return withKey(attempt, wrappedVaultKey, async (vaultKey) => {
        const frame = sealStashFrame(list, vaultKey.key);
        const blobHash = await attempt.step(() => transport(attempt, servers).put(frame));
        const item = { kind: 'board-list', name: 'Boards', blobHash, size: frame.length } as const;
        const entries = sealIndex({ ...item, updated: nowSeconds(clock), servers }, vaultKey);
        return { entries, wrappedVaultKey: vaultKey.wrapped };
      });
    },
    async lookAfter(attempt, { frame, servers: at }) {
      const hash = toHex(sha256(frame));
      const look = async (server: string) => {
        const { get, put } = transport(attempt, [server]);
        if (!(await get(hash))) await put(frame);
      };
      for (const looked of await attempt.step(Promise.allSettled(at.map(look)))) {
        if (looked.status === 'rejected') console.warn('saved list: a file server is not reached:', looked.reason);
      }
    },
  };
}

function sealStashFrame(list: BoardList, key: Uint8Array): Uint8Array<ArrayBuffer> {
  const bytes = encodeBoardList(list);
  const { envelope } = sealEnvelope(bytes, { name: 'Boards', type: 'application/octet-stream' }, { key });
  wipe(bytes);
  return envelope;
}

function openStashFrame(frame: Uint8Array, key: Uint8Array): BoardList {
  const { source } = openEnvelope(frame, toHex(key));
  const list = decodeBoardList(source);
  wipe(source);
  return list;
}
