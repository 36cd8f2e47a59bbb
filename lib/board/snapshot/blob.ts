import { isHexKey } from '../../check.ts';
import { toHex, utf8, wipe } from '../../crypto/bytes.ts';
import { uploadAuthorisationLifetime, uploadEnvelopeBlob } from '../../files/blossom.ts';
import { originOrNull } from '../../files/blossom-address.ts';
import { serverRequest } from '../../files/blossom-request.ts';
import { openEnvelopeBlob, sealEnvelopeStream } from '../../files/envelope-blob.ts';
import { describeEnvelope, ENVELOPE_MEDIA_TYPE } from '../../files/envelope-format.ts';
import { type Clock, nowSeconds } from '../../flow/clock.ts';
import { inTime } from '../../flow/until-aborted.ts';
import { signEvent } from '../../nostr/event.ts';
import { type BoardEpoch, boardScope } from '../encoding/scope.ts';
import { boardUploaderKey, type DeviceOnBoard } from '../keys/signing-keys.ts';
import { MAX_STATE_BYTES } from './check-state.ts';
import { readBytes } from './read-bytes.ts';

type Bytes = Uint8Array<ArrayBuffer>;

/** A whole board, sealed for file servers, with the hash and the length of the sealed bytes. */
export type PreparedSnapshot = { readonly envelope: Bytes; readonly h: string; readonly n: number };

/** The text by which members find a snapshot on file servers. */
export type SnapshotReference = { readonly h: string; readonly n: number; readonly srv: readonly string[] };

export type TransferNeeds = {
  readonly fetch: typeof fetch;
  readonly clock: Clock;
  readonly signal?: AbortSignal | undefined;
};

const MEDIA_TYPE = 'application/x-plosket-snapshot';
const FORMAT = 'TVRKENC2';
const MAX_ENVELOPE_BYTES = 2 ** 24;
const MOST_SERVERS = 8;
const MOST_SERVER_BYTES = 100;

export async function prepareSnapshotEnvelope(state: Bytes, board: BoardEpoch): Promise<PreparedSnapshot> {
  if (state.length > MAX_STATE_BYTES) throw new Error('Snapshot exceeds the source limit');
  const { id, key } = boardScope(board.epoch, board.boardId, 'snapshot');
  const about = { name: id, type: MEDIA_TYPE };
  const sealing = sealEnvelopeStream(new Blob([state]), about, { key, createSpool: async () => null });
  const sealed = await sealing.finally(() => wipe(key));
  if (sealed.envelope.size > MAX_ENVELOPE_BYTES) throw new Error('Encrypted snapshot exceeds the envelope limit');
  return { envelope: await bytesOf(sealed.envelope), h: sealed.sha256, n: sealed.envelope.size };
}

/** Offers a snapshot to each server. Gives no reference when none has taken it. */
export async function uploadSnapshotEnvelope(
  { envelope, h, n }: PreparedSnapshot,
  servers: readonly string[],
  device: DeviceOnBoard,
  { fetch, clock, signal }: TransferNeeds,
): Promise<{ readonly reference: SnapshotReference | null; readonly failedServers: readonly string[] }> {
  const addresses = canonicalServers(servers);
  const key = boardUploaderKey(device);
  const [srv, failedServers]: [string[], string[]] = [[], []];
  try {
    if (envelope.length !== n || (await hashOf(envelope)) !== h) throw new Error('Prepared snapshot bytes changed');
    const blob = new Blob([envelope]);
    for (const server of addresses) {
      const upload = (ending: AbortSignal) =>
        uploadEnvelopeBlob(server, blob, h, {
          fetch,
          sign: async (authorisation) => signEvent(authorisation, key),
          now: nowSeconds(clock),
          signal: ending,
        });
      try {
        await inTime(clock, transferMs(n), 'Snapshot upload timed out', upload, signal);
        srv.push(server);
      } catch {
        signal?.throwIfAborted();
        failedServers.push(server);
      }
    }
  } finally {
    wipe(key);
  }
  return { reference: srv.length > 0 ? { h, n, srv } : null, failedServers };
}

/** Gets a snapshot from the first server that has it. `servers` are asked after those that the reference names. */
export async function fetchSnapshotEnvelope(
  { h, n, srv }: SnapshotReference,
  board: BoardEpoch,
  servers: readonly string[],
  { fetch, clock, signal }: TransferNeeds,
): Promise<{ readonly envelope: Bytes; readonly state: Bytes }> {
  if (!isHexKey(h) || !Number.isInteger(n) || n < 1 || n > MAX_ENVELOPE_BYTES) {
    throw new Error('Invalid snapshot reference');
  }
  for (const server of new Set([...canonicalServers(srv), ...canonicalServers(servers)])) {
    const download = async (ending: AbortSignal) => {
      const response = await fetch(server + h, {
        ...serverRequest(ending),
        method: 'GET',
        headers: { Accept: ENVELOPE_MEDIA_TYPE },
      });
      if (!response.ok) throw new Error('Snapshot server did not return the blob');
      const envelope = await readBytes(response, n);
      if (envelope.length !== n) throw new Error('Snapshot envelope length mismatch');
      return { envelope, state: await openSnapshotEnvelope(envelope, h, board) };
    };
    try {
      return await inTime(clock, transferMs(n), 'Snapshot download timed out', download, signal);
    } catch {
      signal?.throwIfAborted();
    }
  }
  throw new Error('No file server returned a valid snapshot');
}

export async function openSnapshotEnvelope(envelope: Bytes, h: string, { boardId, epoch }: BoardEpoch): Promise<Bytes> {
  if ((await hashOf(envelope)) !== h) throw new Error('Snapshot envelope hash mismatch');
  if (describeEnvelope(envelope).format !== FORMAT) throw new Error('Unsupported snapshot envelope version');
  const { id, key } = boardScope(epoch, boardId, 'snapshot');
  const opening = openEnvelopeBlob(new Blob([envelope]), toHex(key));
  wipe(key);
  const { name, type, size, source } = await opening;
  if (name !== id || type !== MEDIA_TYPE || size > MAX_STATE_BYTES) {
    throw new Error('Snapshot envelope metadata mismatch');
  }
  return bytesOf(source);
}

/** Each server once, with a slash at its end. */
function canonicalServers(servers: readonly string[]): readonly string[] {
  if (servers.length > MOST_SERVERS) throw new Error('Too many snapshot file servers');
  const addresses = servers.map((server) => {
    const origin = utf8(server).length <= MOST_SERVER_BYTES && !server.includes('#') ? originOrNull(server) : null;
    if (!origin) throw new Error('Invalid snapshot file server');
    return `${origin}/`;
  });
  return [...new Set(addresses)];
}

/** The time for a transfer: as long as a server accepts the authorisation for an upload of that size. */
const transferMs = (bytes: number) => uploadAuthorisationLifetime(bytes) * 1000;

const bytesOf = async (blob: Blob) => new Uint8Array(await blob.arrayBuffer());

/** Hashes with the browser's own function, which is several times as quick for a large board. */
const hashOf = async (bytes: Bytes) => toHex(new Uint8Array(await crypto.subtle.digest('SHA-256', bytes)));
