import { isRecord } from '../../check.ts';
import { wipe } from '../../crypto/bytes.ts';
import { uploadEnvelopeBlob, withTypeThatIsTaken } from '../../files/blossom.ts';
import { discard, serverReason, serverRequest } from '../../files/blossom-request.ts';
import { readCappedBlob } from '../../files/capped-blob.ts';
import type { fetchWithProgress } from '../../files/fetch-with-progress.ts';
import { FileServerError } from '../../files/file-server-error.ts';
import { type Clock, nowSeconds } from '../../flow/clock.ts';
import { inTime } from '../../flow/until-aborted.ts';
import { signEvent } from '../../nostr/event.ts';
import { parseJson } from '../../parse-json.ts';
import { boardUploaderKey, type DeviceOnBoard } from '../keys/signing-keys.ts';
import { reasonAfter, reasonBefore, type UploadReason } from '../waiting-files/upload-failure.ts';
import type { WaitingFile } from '../waiting-files/waiting-file.ts';
import { whileItMoves } from './while-it-moves.ts';

export type UploadNeeds = {
  readonly clock: Clock;
  readonly fetch: typeof fetch;
  readonly fetchWithProgress: typeof fetchWithProgress;
  readonly signal: AbortSignal;
  onSent(bytes: number): void;
};

/** How long a server may take to say whether it would accept a file. */
const QUESTION_MS = 15_000;

const LONGEST_PERMISSION_SECONDS = 3600;
const CONNECTING_SECONDS = 105;

const MOST_REFUSAL_BYTES = 4096;

/** How long an upload is authorised, in seconds. A slow line has one for each 64 KiB. */
export const uploadAuthorisationLifetime = (size: number): number =>
  Math.min(LONGEST_PERMISSION_SECONDS, CONNECTING_SECONDS + Math.ceil(size / 65_536));

/** Uploads a file. Gives null once the server has all of it, and otherwise the reason why not. Rejects only when the caller ends it. */
export async function uploadToServer(
  server: string,
  waiting: Pick<WaitingFile, 'file' | 'envelope'>,
  device: DeviceOnBoard,
  needs: UploadNeeds,
): Promise<UploadReason | null> {
  if (!server.startsWith('https:')) return 'not-https';
  const { refusal, type } = await askBefore(server, waiting, needs);
  if (refusal) return refusal;
  const { size } = waiting.envelope;
  // a line may be slower than expected: then the file gets all the time that there is
  for (const lifetime of new Set([uploadAuthorisationLifetime(size), LONGEST_PERMISSION_SECONDS])) {
    const reason = await send(server, waiting, { lifetime, type }, device, needs);
    if (reason !== 'auth-expired-in-transfer') return reason;
  }
  return 'auth-expired-in-transfer';
}

/** Asks the server before a large upload, so that it does not refuse a hundred megabytes after they were sent. */
async function askBefore(
  server: string,
  { file, envelope }: Pick<WaitingFile, 'file' | 'envelope'>,
  { clock, fetch, signal }: UploadNeeds,
): Promise<{ readonly refusal: UploadReason | null; readonly type?: string | undefined }> {
  let asked: string | undefined;
  const headers = { 'X-SHA-256': file.hash, 'X-Content-Length': String(envelope.size) };
  const ask = (ending: AbortSignal) =>
    withTypeThatIsTaken((type) => {
      asked = type;
      return fetch(`${server}upload`, {
        ...serverRequest(ending),
        method: 'HEAD',
        headers: { ...headers, 'X-Content-Type': type },
      });
    });
  try {
    const answer = await inTime(clock, QUESTION_MS, 'The file server did not answer.', ask, signal);
    discard(answer);
    return { refusal: reasonBefore(answer.status), type: asked };
  } catch {
    signal.throwIfAborted();
    return { refusal: null };
  }
}

async function send(
  server: string,
  { file, envelope }: Pick<WaitingFile, 'file' | 'envelope'>,
  { lifetime, type }: { readonly lifetime: number; readonly type: string | undefined },
  device: DeviceOnBoard,
  { clock, fetchWithProgress, signal, onSent }: UploadNeeds,
): Promise<UploadReason | null> {
  const key = boardUploaderKey(device);
  // servers count from the second before: see `uploadAuthorisation`
  const end = clock.steadyMs() + (lifetime - 1) * 1000;
  const transfer = (ending: AbortSignal) =>
    whileItMoves(clock, ending, (either, patience) => {
      const progress = (bytes: number) => {
        patience.renew();
        onSent(bytes);
      };
      return uploadEnvelopeBlob(server, envelope, file.hash, {
        fetch: inEitherForm(fetchWithProgress(progress, patience.end)),
        sign: async (authorisation) => signEvent(authorisation, key),
        now: nowSeconds(clock),
        authorisationLifetimeSeconds: lifetime,
        signal: either,
        type,
      });
    });
  try {
    await inTime(clock, lifetime * 1000, 'The permission for the upload ended.', transfer, signal);
    return null;
  } catch (error) {
    signal.throwIfAborted();
    return clock.steadyMs() >= end ? 'auth-expired-in-transfer' : reasonOf(error);
  } finally {
    wipe(key);
  }
}

function reasonOf(error: unknown): UploadReason {
  // the server answered, and has something else than it was sent
  if (!(error instanceof FileServerError)) return 'bad-answer';
  return error.status === null ? 'unavailable' : reasonAfter(error.status);
}

/** Most servers read the authorisation in either alphabet, and some in one alone. */
const inEitherForm =
  (ask: typeof fetch): typeof fetch =>
  async (input, init) => {
    const headers = new Headers(init?.headers);
    const usual = headers.get('Authorization') ?? '';
    headers.set('Authorization', usual.replaceAll('+', '-').replaceAll('/', '_').replace(/=+$/, ''));
    const answer = await ask(input, { ...init, headers });
    return answer.status === 400 && (await isUnreadable(answer)) ? ask(input, init) : answer;
  };

async function isUnreadable(answer: Response): Promise<boolean> {
  const text = await (await readCappedBlob(answer, MOST_REFUSAL_BYTES)).text();
  const told = parseJson(text);
  const said = isRecord(told) ? told.error : text.trim();
  return said === 'invalid base64 for auth event' || (said === '' && serverReason(answer) === 'Invalid auth string');
}
