/*
 * Sends signed requests to a node and reads its JSON answers within limits of time and size.
 * `nodeRequest` checks permission and address, lets the signer authorise the body, checks
 * permission again and then posts. `answerTo` runs the exchange against a deadline and turns its
 * failures into a `NodeRequestError` with whatever status and code were learnt by then.
 */
import { isHexKey, isRecord } from '../check.ts';
import { type Clock, nowSeconds } from '../flow/clock.ts';
import { inTime } from '../flow/until-aborted.ts';
import type { EventSigner, NostrEvent } from '../nostr/event.ts';
import { OtherEventError, signAsAccount } from '../nostr/sign-exactly.ts';
import { postAuthorisation, postSigned, readShortText } from '../nostr/signed-post.ts';
import { parseJson } from '../parse-json.ts';
import { AHEAD_SECONDS } from './node-event.ts';
import { checkNodeHostOrigin } from './origin.ts';
import { NodeRequestError, sound } from './request-error.ts';

export type NodeRequestNeeds = {
  readonly clock: Clock;
  readonly load: typeof fetch;
  readonly signal?: AbortSignal | undefined;
  /** Whether the same person is still signed in and still wants the request. */
  allowed?(): boolean;
};

export type NodePath =
  | '/node/v1/claim'
  | '/node/v1/enrol'
  | '/node/v1/access'
  | '/node/v1/close'
  | '/node/v1/operation'
  | '/node/v1/status'
  | '/groups/v1/events'
  | '/v1/credentials';

export type NodeAnswer = Readonly<Record<string, unknown>>;

const ANSWER_MS = 6000;
const LONGEST_ANSWER = 65_536;
const LONGEST_REFUSAL = 4096;
/** Signers may set their own time. */
const BEHIND_SECONDS = 60;
const CHANGED = 'The signer changed the request to the node.';
const JSON_TYPE = /^application\/json\s*(?:;|$)/i;
/** The node is busy or away, which says nothing about the request itself. */
const LATER = [408, 425, 429];

/** Sends a node a signed request. Rejects with a `NodeRequestError`. */
export async function nodeRequest(
  needs: NodeRequestNeeds,
  origin: string,
  path: NodePath,
  body: object,
  signer: EventSigner,
): Promise<NodeAnswer> {
  mustBeAllowed(needs);
  const url = sound(checkNodeHostOrigin(origin) && isHexKey(signer.pubkey) && origin + path);
  // Serialised once, because the authorisation is made from this exact string and the same string
  // must be posted.
  const text = JSON.stringify(body);
  const event = await authorise(needs, url, text, signer);
  // signing may have taken minutes
  mustBeAllowed(needs);
  return answerTo(needs, (signal) => postSigned(needs.load, { url, body: text, event }, signal));
}

/**
 * Without an `allowed` function, only an aborted signal stops the request.
 */
export function mustBeAllowed({ signal, allowed = () => true }: Pick<NodeRequestNeeds, 'signal' | 'allowed'>): void {
  if (signal?.aborted || !allowed()) throw new NodeRequestError('refused', 403);
}

/** Resolves with a node's complete answer within six seconds. */
export async function answerTo(
  { clock, signal }: Pick<NodeRequestNeeds, 'clock' | 'signal'>,
  request: (signal: AbortSignal) => Promise<Response>,
): Promise<NodeAnswer> {
  // Kept outside `ask` so that the catch below can see how far the exchange came. The status stays
  // 0 until a response has arrived.
  let status = 0;
  let code: string | undefined;
  const ask = async (ending: AbortSignal) => {
    const response = await request(ending);
    status = response.status;
    if (response.ok) return readNodeResponse(response);
    // When the refusal holds no readable object, this line throws and `code` stays undefined, but
    // the status is already recorded.
    const { error } = await readObject(response, LONGEST_REFUSAL);
    if (typeof error === 'string' && /^[a-z0-9-]{1,64}$/.test(error)) code = error;
    // Leads to the catch below, which replaces this message with the reason for the status.
    throw new Error('The node refuses.');
  };
  try {
    return await inTime(clock, ANSWER_MS, 'The node does not answer.', ask, signal);
  } catch {
    throw new NodeRequestError(reasonOf(status), status, code);
  }
}

/**
 * Called only after a failure, so a status below 300 means that the answer itself could not be
 * used or was not complete in time. Thus 200 gives `invalid`, 404 gives `refused`, and 429 or 503
 * gives `unavailable`.
 */
function reasonOf(status: number) {
  if (status === 0 || LATER.includes(status) || status >= 500) return 'unavailable';
  return status < 300 ? 'invalid' : 'refused';
}

async function readNodeResponse(response: Response): Promise<NodeAnswer> {
  if (!JSON_TYPE.test(response.headers.get('Content-Type') ?? '')) throw new Error('The node answers no JSON.');
  return readObject(response, LONGEST_ANSWER);
}

async function readObject(response: Response, mostBytes: number): Promise<NodeAnswer> {
  const value = parseJson(await readShortText(response, mostBytes));
  if (!isRecord(value)) throw new Error('The node answers no object.');
  return value;
}

async function authorise(
  { clock, signal }: NodeRequestNeeds,
  url: string,
  body: string,
  signer: EventSigner,
): Promise<NostrEvent> {
  const template = postAuthorisation(url, body, nowSeconds(clock));
  // A signer that returns a different event gives `invalid`. Any other failure to sign counts as a
  // refusal.
  const event = await signAsAccount(signer, template, CHANGED, signal).catch((error) => {
    throw error instanceof OtherEventError ? new NodeRequestError('invalid') : new NodeRequestError('refused', 403);
  });
  // The clock is read again because signing takes time. If it now shows 1000, an event dated from
  // 940 to 1030 passes.
  const now = nowSeconds(clock);
  return sound(event.created_at >= now - BEHIND_SECONDS && event.created_at <= now + AHEAD_SECONDS && event);
}
