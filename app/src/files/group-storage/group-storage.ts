import { isWholeNumber } from '../../../../lib/check.ts';
import { toHex } from '../../../../lib/crypto/bytes.ts';
import { startSha256 } from '../../../../lib/crypto/sha256-stream.ts';
import { readBlobDescriptor } from '../../../../lib/files/blossom.ts';
import { blobHash } from '../../../../lib/files/blossom-address.ts';
import { discard } from '../../../../lib/files/blossom-request.ts';
import { readCappedBlob } from '../../../../lib/files/capped-blob.ts';
import { ENVELOPE_MEDIA_TYPE } from '../../../../lib/files/envelope-format.ts';
import { ATTACHMENT_FETCH_MAX_BYTES } from '../../../../lib/files/fetch-attachment.ts';
import type { Clock } from '../../../../lib/flow/clock.ts';
import { untilAborted } from '../../../../lib/flow/until-aborted.ts';
import type { NodeGrantLedger } from '../../../../lib/node-grants/grant-ledger.ts';
import { createClockGuard } from './group-storage-clock.ts';
import { GROUP_STORAGE_NOTICES, GroupStorageError, type HoldReason } from './group-storage-error.ts';
import { createStorageNodes } from './group-storage-nodes.ts';
import { createStorageRequests, isTrouble, type StorageNode } from './group-storage-requests.ts';

/** The storage of a group: computers that members run, and that take and give files only for devices of the room. */
export type GroupStorage = {
  /** Brings an envelope to one of them. What cannot go now is held, for a reason that may pass. */
  upload(envelope: Blob, sha256: string, options?: UploadOptions): Promise<GroupUpload>;
  /** The envelope of that hash, from whichever of them has it. Throws `GroupStorageError`. */
  get(sha256: string, options?: GetOptions): Promise<Blob>;
  /** Bytes of it, from the first to the last of these places. Nobody can tell from them whether they are the right ones. */
  getRange(sha256: string, range: ByteRange, options?: Omit<GetOptions, 'maxBytes'>): Promise<Uint8Array>;
};

export type ByteRange = { readonly first: number; readonly last: number };

type Cancellable = { readonly signal?: AbortSignal | undefined };
type UploadOptions = Cancellable & {
  /** One that tells how many bytes are out. */
  readonly fetch?: typeof fetch;
};
type GetOptions = Cancellable & {
  readonly maxBytes?: number;
  /** The address of the node to ask first. */
  readonly prefer?: string | undefined;
};

export type GroupUpload =
  | { readonly status: 'stored'; readonly url: string; readonly base: string; readonly size: number }
  /** The detail can be shown. */
  | { readonly status: 'held'; readonly reason: HoldReason; readonly detail: string };

export type GroupStorageNeeds = {
  /** Their addresses, as the room's storage record lists them. */
  nodes(): readonly string[];
  /** This device's leave to use them. */
  readonly grants: NodeGrantLedger;
  /** This device's key for the room. It stays the caller's. */
  readonly deviceSk: Uint8Array;
  readonly fetch: typeof fetch;
  readonly clock: Clock;
  /** Milliseconds that go on whatever is done to the clock, as `performance.now()` gives them. */
  uptimeMs(): number;
  /** Ends everything that is underway. */
  readonly signal: AbortSignal;
  /** The grants have changed and want to be kept. */
  onAcknowledged(): void;
  /** Something that the person, or whoever keeps the room, can mend. May be told again and again. */
  onTrouble(reason: StorageTrouble): void;
};

export type StorageTrouble = Extract<HoldReason, 'node-open' | 'clock' | 'no-grant' | 'locked-out'>;

const MAX_REPLY_BYTES = 65_536;

const TOO_BIG = 'The file is bigger than this app will take.';
const OTHER_SIZE = 'A node answered a range with the wrong number of bytes.';
const OTHER_FILE = 'The download is not the file the message named.';

export function createGroupStorage(needs: GroupStorageNeeds): GroupStorage {
  const { clock, onTrouble } = needs;
  const clockGuard = createClockGuard(clock, needs.uptimeMs, () => onTrouble('clock'));
  const requests = createStorageRequests({ ...needs, clockGuard });
  const nodes = createStorageNodes({ ...needs, requests, onOpen: () => onTrouble('node-open') });

  const held = (reason: HoldReason): GroupUpload => ({
    status: 'held',
    reason,
    detail: GROUP_STORAGE_NOTICES[reason],
  });

  function whyNone(): HoldReason {
    const reason = nodes.whyNone();
    if (reason !== 'node-open') onTrouble(reason);
    return reason;
  }

  async function upload(envelope: Blob, hash: string, signal: AbortSignal, fetch?: typeof globalThis.fetch) {
    const headers = { 'Content-Type': ENVELOPE_MEDIA_TYPE, 'X-SHA-256': hash };
    const request = { scope: 'upload', hash, path: '/upload', fetch, signal } as const;
    const failures = new Set<'unreachable' | 'forbidden' | 'refused'>();
    for (const node of nodes.granting('upload')) {
      if (clockGuard.isHeld) break;
      const standing = await nodes.prepare(node, hash);
      if (standing === 'unreachable') failures.add(standing);
      if (standing !== 'ready') continue;
      signal.throwIfAborted();
      const answer = await requests.signed(node, { ...request, init: { method: 'PUT', headers, body: envelope } });
      signal.throwIfAborted();
      const outcome = await outcomeOf(answer, node, hash, envelope.size);
      if (outcome === 'stored') {
        const { base } = node;
        return { status: outcome, url: `${base}/${hash}`, base, size: envelope.size } satisfies GroupUpload;
      }
      failures.add(outcome);
    }
    if (clockGuard.isHeld) return held('clock');
    if (failures.has('unreachable')) return held('unreachable');
    if (failures.has('forbidden')) onTrouble('no-grant');
    return held(failures.size > 0 ? 'refused' : whyNone());
  }

  async function get(
    hash: string,
    signal: AbortSignal,
    { maxBytes = ATTACHMENT_FETCH_MAX_BYTES, prefer }: GetOptions,
    range?: ByteRange,
  ) {
    const init = range ? { headers: { Range: `bytes=${range.first}-${range.last}` } } : {};
    const answers: (number | 'unreachable' | 'open')[] = [];
    let problem: string | null = null;
    for (const node of nodes.granting('get', prefer)) {
      if (clockGuard.isHeld) break;
      const standing = await nodes.prepare(node, hash);
      if (standing !== 'ready') {
        answers.push(standing);
        continue;
      }
      const answer = await requests.signed(node, { scope: 'get', hash, path: `/${hash}`, init, signal });
      signal.throwIfAborted();
      answers.push(answer?.status ?? 'unreachable');
      if (answer?.status !== 200 && !(range && answer?.status === 206)) {
        discard(answer);
        continue;
      }
      const file = await (range ? readRange(answer, range) : readFile(answer, hash, maxBytes));
      signal.throwIfAborted();
      if (typeof file === 'object' && file) return file;
      problem = file ?? problem;
    }
    if (clockGuard.isHeld) throw new GroupStorageError('clock');
    if (problem) throw new GroupStorageError('refused', problem);
    const statuses = answers.filter((answer) => typeof answer === 'number');
    if (statuses.length > 0 && statuses.every((status) => status === 403)) {
      onTrouble('no-grant');
      throw new GroupStorageError('refused');
    }
    throw new GroupStorageError(answers.every((answer) => answer === 'open') ? whyNone() : 'absent');
  }

  /** Nobody waits for what was cancelled, not even for a step that others share. */
  async function cancellable<Result>(
    { signal }: Cancellable,
    text: string,
    work: (signal: AbortSignal) => Promise<Result>,
  ): Promise<Result> {
    const either = signal ? AbortSignal.any([signal, needs.signal]) : needs.signal;
    try {
      return await untilAborted(() => work(either), either);
    } catch (error) {
      throw either.aborted ? new Error(text) : error;
    }
  }

  return {
    upload: async (envelope, sha256, options = {}) => {
      const hash = blobHash(sha256);
      return cancellable(options, 'The upload was cancelled.', (signal) =>
        upload(envelope, hash, signal, options.fetch),
      );
    },
    get: async (sha256, options = {}) => {
      const hash = blobHash(sha256);
      return cancellable(options, 'The read was cancelled.', (signal) => get(hash, signal, options));
    },
    getRange: async (sha256, range, options = {}) => {
      const hash = blobHash(sha256);
      const { first, last } = range;
      if (!isWholeNumber(first) || !isWholeNumber(last) || first < 0 || last < first) {
        throw new Error('A range needs a start and an end, in order.');
      }
      const read = (signal: AbortSignal) => get(hash, signal, options, range);
      const part = await cancellable(options, 'The read was cancelled.', read);
      return new Uint8Array(await part.arrayBuffer());
    },
  };
}

async function outcomeOf(answer: Response | null, { base }: StorageNode, hash: string, size: number) {
  if (!answer || isTrouble(answer)) {
    discard(answer);
    return 'unreachable';
  }
  if (answer.status !== 200 && answer.status !== 201) {
    discard(answer);
    return answer.status === 403 ? 'forbidden' : 'refused';
  }
  let reply: string;
  try {
    reply = await (await readCappedBlob(answer, MAX_REPLY_BYTES)).text();
  } catch (error) {
    return (error as Error).name === 'TooManyBytes' ? 'refused' : 'unreachable';
  }
  try {
    const { url } = readBlobDescriptor(JSON.parse(reply), new URL(base).origin, hash, size);
    // several groups may share a server, each under a path of its own
    return url.slice(0, url.lastIndexOf('/')) === base ? 'stored' : 'refused';
  } catch {
    return 'refused';
  }
}

async function readRange(answer: Response, { first, last }: ByteRange): Promise<Blob | string | null> {
  const length = last - first + 1;
  try {
    const part = await readCappedBlob(answer, length);
    return part.size === length ? part : OTHER_SIZE;
  } catch (error) {
    return (error as Error).name === 'TooManyBytes' ? OTHER_SIZE : null;
  }
}

/** A text says what is wrong with what came, and null that it did not come whole. */
async function readFile(answer: Response, hash: string, maxBytes: number): Promise<Blob | string | null> {
  const digest = startSha256();
  try {
    const file = await readCappedBlob(answer, maxBytes, digest.update);
    return toHex(digest.digest()) === hash ? file : OTHER_FILE;
  } catch (error) {
    return (error as Error).name === 'TooManyBytes' ? TOO_BIG : null;
  }
}
