import { publicKeyOf } from '../../../../lib/crypto/nostr-keys.ts';
import { serverHost } from '../../../../lib/files/blossom-address.ts';
import { type DeleteOutcome, deleteAuthorisation, deleteBlob } from '../../../../lib/files/blossom-delete.ts';
import { getAuthorisation } from '../../../../lib/files/blossom-request.ts';
import { FILE_METADATA_KIND } from '../../../../lib/files/file-metadata-event.ts';
import { type Clock, every, nowSeconds, type Seconds } from '../../../../lib/flow/clock.ts';
import type { Lock } from '../../../../lib/flow/lock.ts';
import { inTime } from '../../../../lib/flow/until-aborted.ts';
import { type NostrEvent, signEvent, tagValue } from '../../../../lib/nostr/event.ts';
import type { PersonStore } from '../../records/stores.ts';
import { placeOfUpload, type UploadRecord } from '../upload-records.ts';
import {
  changeFileDeletions,
  type FileDeletionEntry,
  MOST_ENTRIES,
  PERMISSION_SECONDS,
  readFileDeletions,
} from './deletion-journal.ts';

export type FileDeletionNeeds = {
  readonly store: PersonStore;
  readonly lock: Lock;
  readonly clock: Clock;
  readonly fetch: typeof fetch;
};

/** What this device has shared in a room with one key, which alone can delete it. */
export type SharedFiles = {
  readonly deviceSk: Uint8Array;
  readonly uploads: readonly UploadRecord[];
};

/** What became of them. */
export type FileDeletionReport = {
  readonly found: number;
  readonly deleted: number;
  /** No address from which anything could be deleted. */
  readonly refused: number;
  /** The number of files that may still be there. */
  readonly pending: number;
  /** Why, in sentences for the person. */
  readonly details: readonly string[];
};

type Target = Pick<FileDeletionEntry, 'url' | 'sha256'> & { readonly deviceSk: Uint8Array };

/** Signing takes a while, and the page has other things to do. */
const PORTION = 50;
const REQUESTS_AT_ONCE = 4;
const ANSWER_MS = 15_000;

/**
 * Asks file servers to delete what this device has shared in a room. `events` are its own from the relays: they may announce
 * files that it has not noted. What cannot be deleted now is asked for again for a week.
 */
export async function deleteUploadedFiles(
  needs: FileDeletionNeeds,
  visits: readonly SharedFiles[],
  events: readonly NostrEvent[],
): Promise<FileDeletionReport> {
  const { targets, refused } = targetsOf(visits, events);
  const attempts = createAttempts(needs);
  let deleted = 0;
  for (let at = 0; at < targets.length; at += PORTION) {
    const portion = targets.slice(at, at + PORTION);
    const entries = portion.map((target) => permission(target, nowSeconds(needs.clock)));
    const urls = new Set(entries.map(({ url }) => url));
    // the program may end while it waits for a server
    await changeFileDeletions(needs, (before) =>
      [...before.filter(({ url }) => !urls.has(url)), ...entries].slice(0, MOST_ENTRIES),
    );
    deleted += await attempts.run(entries, new Map(portion.map(({ url, deviceSk }) => [url, deviceSk])));
  }
  const pending = targets.length - deleted;
  return { found: targets.length + refused, deleted, refused, pending, details: attempts.details() };
}

const RETRY_AFTER_MS = 10_000;
const RETRY_AGAIN_MS = 60 * 60 * 1000;

/** Asks servers that were away again, as long as the person is here. Gives the end of that. */
export function keepDeletingFiles(needs: FileDeletionNeeds): () => void {
  const retry = () =>
    void retryFileDeletions(needs).catch((error) => console.warn('Files could not be asked for again:', error));
  const endings = [needs.clock.later(retry, RETRY_AFTER_MS), every(needs.clock, RETRY_AGAIN_MS, retry)];
  return () => {
    for (const end of endings) end();
  };
}

/** Asks again for what was not deleted before. Gives how many files are left. */
export async function retryFileDeletions(needs: FileDeletionNeeds): Promise<number> {
  const isLive = ({ until }: FileDeletionEntry) => until > nowSeconds(needs.clock);
  const entries = readFileDeletions(needs.store);
  if (entries.length === 0) return 0;
  await createAttempts(needs).run(entries.filter(isLive));
  await changeFileDeletions(needs, (left) => left.filter(isLive));
  return readFileDeletions(needs.store).length;
}

function targetsOf(visits: readonly SharedFiles[], events: readonly NostrEvent[]) {
  const targets = new Map<string, Target>();
  let refused = 0;
  for (const { deviceSk, uploads } of visits) {
    const pubkey = publicKeyOf(deviceSk);
    const announced = events
      .filter((event) => event.kind === FILE_METADATA_KIND && event.pubkey === pubkey)
      .map((event) => ({ url: tagValue(event, 'url') ?? '', sha256: tagValue(event, 'x') ?? '' }));
    for (const { url, sha256 } of [...uploads, ...announced]) {
      const address = placeOfUpload({ url, sha256 });
      if (address) targets.set(address, { url: address, sha256: sha256.toLowerCase(), deviceSk });
      else refused++;
    }
  }
  return { targets: [...targets.values()], refused };
}

function permission({ url, sha256, deviceSk }: Target, now: Seconds): FileDeletionEntry {
  const terms = { hash: sha256, server: new URL(url).origin, now, lifetime: PERMISSION_SECONDS, target: url };
  const auth = signEvent(deleteAuthorisation(terms), deviceSk);
  return { url, sha256, auth, until: auth.created_at + PERMISSION_SECONDS };
}

function createAttempts(needs: FileDeletionNeeds) {
  const { clock, fetch } = needs;
  /** Servers that did not answer. They are not waited for twice. */
  const silent = new Set<string>();
  const failures = new Map<string, { readonly count: number; readonly detail: string }>();
  const notes = new Set<string>();

  async function ask({ url, sha256, auth }: FileDeletionEntry, deviceSk?: Uint8Array): Promise<DeleteOutcome> {
    const host = serverHost(url);
    const unreachable = `Could not reach ${host}.`;
    if (silent.has(host)) return { status: 'failed', detail: unreachable };
    const authoriseLook = deviceSk && (() => signEvent(getAuthorisation(sha256, host, nowSeconds(clock)), deviceSk));
    const outcome = await inTime(clock, ANSWER_MS, unreachable, (signal) =>
      deleteBlob(url, auth, { fetch, signal, authoriseLook }),
    ).catch((error) => ({ status: 'failed', detail: error.message }) as const);
    if (outcome.detail === unreachable) silent.add(host);
    return outcome;
  }

  function note({ url }: FileDeletionEntry, { status, detail = '' }: DeleteOutcome): void {
    const host = serverHost(url);
    if (status !== 'deleted') failures.set(host, { count: (failures.get(host)?.count ?? 0) + 1, detail });
    else if (detail) notes.add(detail);
  }

  return {
    /** Gives how many were deleted, which the journal forgets. With the keys that the device still has, by address. */
    async run(entries: readonly FileDeletionEntry[], keys?: ReadonlyMap<string, Uint8Array>): Promise<number> {
      const waiting = [...entries];
      const deleted = new Set<string>();
      async function goOn(): Promise<void> {
        for (let entry = waiting.shift(); entry; entry = waiting.shift()) {
          const outcome = await ask(entry, keys?.get(entry.url));
          note(entry, outcome);
          if (outcome.status === 'deleted') deleted.add(entry.url);
        }
      }
      await Promise.all(Array.from({ length: REQUESTS_AT_ONCE }, goOn));
      await changeFileDeletions(needs, (left) => left.filter(({ url }) => !deleted.has(url)));
      return deleted.size;
    },
    details: () => [
      ...[...failures].sort().map(([host, { count, detail }]) => `${count} on ${host}: ${detail}`),
      ...[...notes].sort(),
    ],
  };
}
