import type { ProofError } from './login-proof.ts';
import type { LoginStorage } from './login-storage.ts';
import type { SignerSession } from './login-types.ts';
import { clearPendingRedirect, type PendingRedirect, readPendingRedirect } from './pending-logins.ts';

/** What a signer's answer in the page's address comes to. */
export type CallbackOutcome =
  | { readonly kind: 'no-callback' }
  | { readonly kind: 'denied' }
  | { readonly kind: 'invalid'; readonly reason: CallbackProblem }
  | {
      readonly kind: 'session';
      readonly session: SignerSession;
      /** By which the person's signer can be connected, so that the session can sign. */
      readonly bunkerUri?: string | undefined;
    };

export type CallbackProblem =
  | 'no-pending-state'
  | 'origin-mismatch'
  | 'pending-stale'
  | 'pubkey-malformed'
  | 'signature-malformed'
  | 'eventId-malformed'
  | 't-required'
  | 't-malformed'
  | 'no-event-param'
  | 'event-malformed'
  | 'event-not-object'
  | 'event-shape-invalid'
  | ProofError;

/** The page to which a signer has sent the person back. */
export type CallbackPage = {
  readonly location: Pick<Location, 'href' | 'origin'>;
  readonly history: Pick<History, 'state' | 'replaceState'>;
};

export type CallbackNeeds = { readonly page: CallbackPage; readonly storage: LoginStorage; readonly nowMs: number };

/** How long a person may stay at their signer. */
export const LONGEST_ABSENCE_MS = 300_000;

/** A callback is read once: then neither the address nor the storage knows of it, so that a reload finds nothing. */
export async function completeCallback(
  { page, storage, nowMs }: CallbackNeeds,
  parse: (query: URLSearchParams, pending: PendingRedirect | null, origin: string, nowMs: number) => CallbackOutcome,
  withoutCallback: (query: URLSearchParams) => URLSearchParams,
): Promise<CallbackOutcome> {
  const pending = await readPendingRedirect(storage);
  const url = new URL(page.location.href);
  const outcome = parse(url.searchParams, pending, page.location.origin, nowMs);
  if (outcome.kind === 'no-callback') return outcome;
  await clearPendingRedirect(storage);
  const rest = withoutCallback(url.searchParams).toString();
  page.history.replaceState(page.history.state, '', `${url.pathname}${rest && `?${rest}`}${url.hash}`);
  return outcome;
}

/** What speaks against a callback before it is looked at. */
export function pendingProblem(
  pending: PendingRedirect | null,
  origin: string,
  nowMs: number,
): 'no-pending-state' | 'origin-mismatch' | 'pending-stale' | null {
  if (!pending) return 'no-pending-state';
  if (pending.origin !== origin) return 'origin-mismatch';
  return nowMs - pending.createdAt > LONGEST_ABSENCE_MS ? 'pending-stale' : null;
}

export const invalid = (reason: CallbackProblem): CallbackOutcome => ({ kind: 'invalid', reason });
