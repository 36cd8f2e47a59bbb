import { isRecord } from '../check.ts';
import { type NostrEvent, readEvent, type UnsignedEvent } from '../nostr/event.ts';
import { verifyEventUncached } from '../nostr/event-verifier.ts';
import { parseJson } from '../parse-json.ts';
import { blobHash, blossomOrigin, checkBlobLocation, serverHost } from './blossom-address.ts';
import {
  BLOSSOM_AUTH_KIND,
  blossomAuthorizationHeader,
  discard,
  serverReason,
  serverRequest,
} from './blossom-request.ts';
import { readCappedBlob } from './capped-blob.ts';
import { ENVELOPE_MEDIA_TYPE } from './envelope-format.ts';
import { FileServerError } from './file-server-error.ts';

/** What a server answers to an upload, checked. */
export type BlobDescriptor = {
  readonly url: string;
  readonly sha256: string;
  readonly size: number;
  readonly type?: string;
};

export type UploadOptions = {
  readonly fetch: typeof fetch;
  /** The caller chooses whose key signs, and checks that it did. */
  readonly sign: (authorisation: UnsignedEvent) => Promise<NostrEvent>;
  /** Unix seconds. */
  readonly now: number;
  /** The authorisation ends then at the latest: the end of a room that ends. */
  readonly expiresAt?: number | undefined;
  readonly authorisationLifetimeSeconds?: number;
  readonly signal?: AbortSignal | undefined;
  /** The one that the server takes, when it was asked before. */
  readonly type?: string | undefined;
};

/** What an envelope is to servers that store no type which they do not know. No reader looks at what they call it. */
const PLAIN_TYPE = 'application/octet-stream';
const UNSUPPORTED_TYPE = 415;

const SHORTEST_LIFETIME_SECONDS = 90;
const LONGEST_LIFETIME_SECONDS = 3600;
/** Up to here the shortest lifetime does. */
const SMALL_UPLOAD_BYTES = 8 * 1_048_576;
const MAX_REPLY_BYTES = 65_536;
const MAX_TYPE_LENGTH = 255;

/** Some servers look at the authorisation only once the whole body has come. So slow lines get a second for 64 KiB. */
export function uploadAuthorisationLifetime(size: number): number {
  if (size <= SMALL_UPLOAD_BYTES) return SHORTEST_LIFETIME_SECONDS;
  const [connecting, answering, spare] = [60, 15, 30];
  return Math.min(LONGEST_LIFETIME_SECONDS, Math.ceil(size / 65_536) + connecting + answering + spare);
}

export function uploadAuthorisation(
  hash: string,
  server: string,
  now: number,
  lifetime = SHORTEST_LIFETIME_SECONDS,
): UnsignedEvent {
  if (!Number.isInteger(lifetime) || lifetime < 1 || lifetime > LONGEST_LIFETIME_SECONDS) {
    throw new Error('Invalid upload authorisation lifetime');
  }
  const x = blobHash(hash);
  const host = serverHost(blossomOrigin(server));
  // a server whose clock is a little behind would refuse what comes from its future
  const created_at = Math.max(0, now - 1);
  return {
    kind: BLOSSOM_AUTH_KIND,
    created_at,
    tags: [
      ['t', 'upload'],
      ['expiration', String(created_at + lifetime)],
      ['server', host],
      ['x', x],
    ],
    content: `Upload blob ${x} to ${host}`,
  };
}

/** Uploads an envelope and makes sure that the server has it, under its hash and on the server itself. */
export async function uploadEnvelopeBlob(
  server: string,
  envelope: Blob,
  sha256: string,
  options: UploadOptions,
): Promise<BlobDescriptor> {
  const { fetch, signal } = options;
  const origin = blossomOrigin(server);
  const hash = blobHash(sha256);
  const authorisation = await signAuthorisation(origin, hash, envelope.size, options);
  const unanswered = () =>
    signal?.aborted
      ? new FileServerError('The upload was cancelled.')
      : new FileServerError(`Could not reach ${serverHost(origin)}.`, { unreachable: true });

  const send = (type: string) =>
    fetch(`${origin}/upload`, {
      ...serverRequest(signal),
      method: 'PUT',
      headers: {
        Authorization: blossomAuthorizationHeader(authorisation),
        'Content-Type': type,
        'X-SHA-256': hash,
      },
      body: envelope,
    });
  const response = await withTypeThatIsTaken(send, options.type).catch(() => Promise.reject(unanswered()));
  if (response.status !== 200 && response.status !== 201) {
    discard(response);
    throw refusal(response);
  }
  const reply = await readCappedBlob(response, MAX_REPLY_BYTES).catch((error: Error) => {
    if (error.name !== 'TooManyBytes') throw unanswered();
    throw new Error('The server answered with more than a blob descriptor.');
  });
  return readBlobDescriptor(parseJson(await reply.text()), origin, hash, envelope.size);
}

/** Asks a server a second time, with the plain type, when it refuses the first one. */
export async function withTypeThatIsTaken(
  ask: (type: string) => Promise<Response>,
  type = ENVELOPE_MEDIA_TYPE,
): Promise<Response> {
  const answer = await ask(type);
  if (answer.status !== UNSUPPORTED_TYPE || type === PLAIN_TYPE) return answer;
  discard(answer);
  return ask(PLAIN_TYPE);
}

async function signAuthorisation(
  origin: string,
  hash: string,
  size: number,
  { now, expiresAt, authorisationLifetimeSeconds = uploadAuthorisationLifetime(size), sign }: UploadOptions,
): Promise<NostrEvent> {
  let wanted = uploadAuthorisation(hash, origin, now, authorisationLifetimeSeconds);
  if (expiresAt !== undefined) {
    if (!Number.isSafeInteger(expiresAt) || expiresAt <= now) {
      throw new Error('The upload deadline has passed or is invalid.');
    }
    const tags = wanted.tags.map(([name = '', value = '']) =>
      name === 'expiration' ? [name, String(Math.min(Number(value), expiresAt))] : [name, value],
    );
    wanted = { ...wanted, tags };
  }
  const signed = readEvent(await sign(wanted));
  const terms = ({ kind, created_at, tags, content }: UnsignedEvent) =>
    JSON.stringify([kind, created_at, tags, content]);
  if (!signed || terms(signed) !== terms(wanted) || !verifyEventUncached(signed)) {
    throw new Error('The signer did not sign the upload authorisation as written.');
  }
  return signed;
}

function refusal(response: Response): FileServerError {
  const { status } = response;
  const reason = serverReason(response);
  const because = reason && `: ${reason}`;
  if (status === 401 || status === 403) {
    return new FileServerError(`The server refused the upload authorisation (${status}${because}).`, { status });
  }
  if (status === 413) return new FileServerError('The server will not take a file this big (413).', { status });
  return new FileServerError(`The server answered ${status}${because}.`, { status });
}

/** Throws when the server holds anything else than what it was sent, or holds it elsewhere. */
export function readBlobDescriptor(reply: unknown, origin: string, hash: string, size: number): BlobDescriptor {
  if (!isRecord(reply)) throw new Error('The server did not answer with a blob descriptor.');
  const { sha256, url, type } = reply;
  if (typeof sha256 !== 'string' || sha256.toLowerCase() !== hash) {
    throw new Error('The server stored different bytes from the ones it was sent.');
  }
  if (reply.size !== size) throw new Error('The server stored a different size from the one it was sent.');
  if (typeof url !== 'string' || !URL.canParse(url)) throw new Error('The server did not say where the blob is.');
  const location = new URL(url);
  checkBlobLocation(location, origin, hash);
  const isType = typeof type === 'string' && type && type.length <= MAX_TYPE_LENGTH && !/\p{Cc}/u.test(type);
  return { url: location.href, sha256: hash, size, ...(isType && { type: type.toLowerCase() }) };
}
