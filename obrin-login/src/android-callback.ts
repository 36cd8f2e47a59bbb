import { isRecord } from '../../lib/check.ts';
import { fromBinary, fromUtf8 } from '../../lib/crypto/bytes.ts';
import { type Clock, nowSeconds } from '../../lib/flow/clock.ts';
import { createAuthOnlySigner } from './auth-only-signer.ts';
import {
  type CallbackNeeds,
  type CallbackOutcome,
  completeCallback,
  invalid,
  pendingProblem,
} from './login-callback.ts';
import { LOGIN_PROOF_KIND, proofTemplate, readChallenge, readProof, verifyAuthEvent } from './login-proof.ts';
import type { LoginStorage } from './login-storage.ts';
import { clearPendingRedirect, type PendingRedirect, storePendingRedirect } from './pending-logins.ts';

/** A signer application on Android (NIP-55) is opened by an address, and answers by opening the page again. */

export type AndroidLoginNeeds = {
  readonly appName: string;
  /** Of this page. */
  readonly origin: string;
  /** This page's own address. */
  readonly callback: string;
  readonly storage: LoginStorage;
  readonly clock: Clock;
  /** Otherwise a fresh one. */
  readonly challenge?: string | undefined;
  leaveFor(address: string): void;
};

/** Fails when the person gives up while the page is still here: then no signer has opened. */
export async function startAndroidSignerLogin(needs: AndroidLoginNeeds, signal: AbortSignal): Promise<never> {
  const { appName, origin, callback, storage, clock, leaveFor } = needs;
  const challenge = readChallenge(needs.challenge);
  await storePendingRedirect(storage, { challenge, origin, appName, createdAt: clock.nowMs() });
  try {
    signal.throwIfAborted();
    leaveFor(androidSignerUrl({ challenge, origin, appName, callback }, nowSeconds(clock)));
    return await new Promise<never>((_resolve, reject) => {
      signal.addEventListener('abort', () => reject(signal.reason), { once: true });
    });
  } catch (error) {
    await clearPendingRedirect(storage);
    throw error;
  }
}

type AndroidRequest = Pick<AndroidLoginNeeds, 'appName' | 'origin' | 'callback'> & { readonly challenge: string };

export function androidSignerUrl({ challenge, origin, appName, callback }: AndroidRequest, now: number): string {
  const { kind, content, created_at, tags } = proofTemplate({ challenge, origin, appName }, now);
  const query = new URLSearchParams({
    type: 'sign_event',
    compressionType: 'none',
    returnType: 'event',
    callbackUrl: callbackFor(callback),
  });
  return `nostrsigner:${encodeURIComponent(JSON.stringify({ kind, content, created_at, tags }))}?${query}`;
}

/** The signer appends the signed event to it. */
function callbackFor(address: string): string {
  const [page = ''] = address.split('#');
  const bare = page.replace(/[?&]+$/, '');
  return `${bare}${bare.includes('?') ? '&' : '?'}obrin_amber=1&event=`;
}

export const completeAndroidCallback = (needs: CallbackNeeds): Promise<CallbackOutcome> =>
  completeCallback(needs, parseAndroidCallback, withoutAndroidCallback);

function parseAndroidCallback(
  query: URLSearchParams,
  pending: PendingRedirect | null,
  pageOrigin: string,
  nowMs: number,
): CallbackOutcome {
  if (!query.has('obrin_amber')) return { kind: 'no-callback' };
  if (query.get('error') === 'denied') return { kind: 'denied' };
  const problem = pendingProblem(pending, pageOrigin, nowMs);
  if (!pending || problem) return invalid(problem ?? 'no-pending-state');

  const text = query.getAll('event').at(-1)?.trim();
  if (!text) return invalid('no-event-param');
  const event = parseEvent(text);
  if (event === undefined) return invalid('event-malformed');
  if (!isRecord(event)) return invalid('event-not-object');
  const proof = readProof(event);
  if (proof?.kind !== LOGIN_PROOF_KIND) return invalid('event-shape-invalid');

  const { challenge, origin, appName } = pending;
  const check = verifyAuthEvent(proof, { challenge, origin, appName, nowMs });
  if (!check.valid) return invalid(check.error);
  const { pubkey } = check;
  const authEvent = { ...proof, id: proof.id.toLowerCase(), pubkey, sig: proof.sig.toLowerCase() };
  return { kind: 'session', session: { pubkey, method: 'amber', signer: createAuthOnlySigner(pubkey), authEvent } };
}

/** JSON, or base64 of it. Undefined when it is neither. */
function parseEvent(text: string): unknown {
  try {
    return JSON.parse(text.startsWith('{') ? text : fromUtf8(fromBase64(text)));
  } catch {
    return undefined;
  }
}

/** Signers append the text as it is, and in a query a plus sign reads as a space. */
const fromBase64 = (text: string): Uint8Array => fromBinary(atob(text.replaceAll(' ', '+')));

/** Only the last event is the signer's: earlier ones belong to the page. */
function withoutAndroidCallback(query: URLSearchParams): URLSearchParams {
  const all = [...query];
  const answer = all.findLastIndex(([name]) => name === 'event');
  return new URLSearchParams(
    all.filter(([name], index) => index !== answer && name !== 'obrin_amber' && name !== 'error'),
  );
}
