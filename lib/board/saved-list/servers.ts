import { isRecord } from '../../check.ts';
import { fromUtf8, toBase64url, toHex, utf8, wipe } from '../../crypto/bytes.ts';
import { sha256 } from '../../crypto/hash.ts';
import { serverHost } from '../../files/blossom-address.ts';
import { BLOSSOM_AUTH_KIND, blossomAuthorizationHeader } from '../../files/blossom-request.ts';
import { nowSeconds } from '../../flow/clock.ts';
import { messageOf } from '../../message-of.ts';
import { type NostrEvent, signEvent } from '../../nostr/event.ts';
import { parseJson } from '../../parse-json.ts';
import { loadLocalIdentity } from '../keys/local-identity.ts';
import { isEndpointList } from '../record/endpoints.ts';
import type { PlosketDatabase } from '../store/open-database.ts';
import { createGuardedFetch, type GuardedFetchNeeds, type ServerRequest } from './guarded-fetch.ts';

/** The file servers on which the person's saved list lies, sealed. */
type StashTransport = {
  /** Stores the bytes on as many servers as take them. Gives their hash, and fails when no server does. */
  put(bytes: Uint8Array<ArrayBuffer>): Promise<string>;
  /** Null when every server has answered, and none holds it. */
  get(hash: string): Promise<Uint8Array<ArrayBuffer> | null>;
};

export type StashTransportNeeds = GuardedFetchNeeds & {
  readonly servers: readonly string[];
  readonly database: PlosketDatabase;
};

/** Two records of one mebibyte: the largest list, sealed. */
export const MAX_STASH_BYTES = 2_097_240;
const AUTHORISATION_SECONDS = 240;

const STORE = { path: 'upload', type: 'application/octet-stream', purpose: 'Stash: store an encrypted save' };
const MIRROR = { path: 'mirror', type: 'application/json', purpose: 'Stash: mirror an encrypted save' };

/** Up to eight https origins, each with a slash at its end. */
export const isStashServerList = (value: unknown): value is readonly string[] =>
  isEndpointList(value, 'server', 1) &&
  value.every((server) => server.startsWith('https:') && server === `${new URL(server).origin}/`);

export function createStashBlossomTransport(needs: StashTransportNeeds): StashTransport {
  const { servers, database, clock, signal } = needs;
  if (!isStashServerList(servers)) throw new Error('Choose one to eight stash servers, each an HTTPS origin');
  const ask = createGuardedFetch(needs);

  /** Signed by a key of this device, so that no server learns whose list it keeps. */
  async function authorise(server: string, hash: string, purpose: string): Promise<NostrEvent> {
    const { secretKey } = await loadLocalIdentity(database, 'stash-uploader');
    try {
      // a server whose clock is a little behind would refuse what comes from its future
      const created_at = Math.max(0, nowSeconds(clock) - 1);
      const tags = [
        ['x', hash],
        ['server', serverHost(server)],
        ['expiration', String(created_at + AUTHORISATION_SECONDS)],
        ['t', 'upload'],
      ];
      return signEvent({ kind: BLOSSOM_AUTH_KIND, created_at, tags, content: purpose }, secretKey);
    } finally {
      wipe(secretKey);
    }
  }

  async function send(server: string, hash: string, { path, type, purpose }: typeof STORE, body: Body): Promise<void> {
    const authorisation = await authorise(server, hash, purpose);
    const request = (Authorization: string) =>
      ask(`${server}${path}`, { method: 'PUT', headers: { 'Content-Type': type, Authorization }, body });
    let answer = await request(`Nostr ${toBase64url(utf8(JSON.stringify(authorisation)))}`);
    // some servers read the usual base64 only
    if (answer.status === 400 || answer.status === 401) {
      answer = await request(blossomAuthorizationHeader(authorisation));
    }
    if (!answer.isOk) throw new Error(`${path}: ${answer.reason}`);
    checkDescriptor(answer.body, hash);
  }

  async function store(server: string, hash: string, bytes: Uint8Array<ArrayBuffer>): Promise<void> {
    try {
      await send(server, hash, STORE, bytes);
    } catch (error) {
      // some servers refuse what they hold already
      const held = await ask(server + hash, { method: 'HEAD' }).catch(() => null);
      if (!held?.isOk) throw error;
    }
  }

  /** Servers fetch it from each other, so that it leaves this device once. */
  const copy = (server: string, hash: string, source: string, bytes: Uint8Array<ArrayBuffer>) =>
    send(server, hash, MIRROR, JSON.stringify({ url: source })).catch(() => store(server, hash, bytes));

  return {
    async put(bytes) {
      if (bytes.length > MAX_STASH_BYTES) throw new Error('Stash upload exceeds the board-list frame bound');
      const hash = toHex(sha256(bytes));
      const failures: string[] = [];
      const isStored = async (server: string, work: Promise<void>) => {
        try {
          await work;
          return true;
        } catch (error) {
          signal.throwIfAborted();
          failures.push(`${server}: ${messageOf(error)}`);
          return false;
        }
      };
      const others = [...servers];
      let holder = others.shift();
      while (holder && !(await isStored(holder, store(holder, hash, bytes)))) holder = others.shift();
      if (!holder) throw new Error(`stash: no node in the set accepted the blob: ${failures.join('; ')}`);
      const source = holder + hash;
      await Promise.all(others.map((server) => isStored(server, copy(server, hash, source, bytes))));
      if (failures.length > 0) console.warn('saved list: there are fewer copies than servers.', ...failures);
      return hash;
    },
    async get(hash) {
      const failures: string[] = [];
      for (const server of servers) {
        try {
          const { isOk, status, reason, body } = await ask(server + hash, {
            method: 'GET',
            mostBytes: MAX_STASH_BYTES,
          });
          if (isOk && toHex(sha256(body)) === hash) return body;
          if (status !== 404 && status !== 410) {
            failures.push(`${server}: ${isOk ? 'bytes do not match the content address' : reason}`);
          }
        } catch (error) {
          signal.throwIfAborted();
          failures.push(`${server}: ${messageOf(error)}`);
        }
      }
      if (failures.length === 0) return null;
      throw new Error(`stash: no node in the set served ${hash}: ${failures.join('; ')}`);
    },
  };
}

type Body = NonNullable<ServerRequest['body']>;

/** Checks a server's answer. Many servers say nothing, but one that answers must have stored what it was sent. */
function checkDescriptor(body: Uint8Array, hash: string): void {
  if (body.length === 0) return;
  const descriptor = parseJson(fromUtf8(body));
  if (!isRecord(descriptor)) throw new Error('Invalid Stash server descriptor');
  const { sha256: stored = hash } = descriptor;
  if (typeof stored !== 'string' || stored.toLowerCase() !== hash) {
    throw new Error('Invalid Stash server descriptor hash');
  }
}
