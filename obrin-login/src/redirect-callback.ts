/*
 * Signs a person in by leaving for the signer web application and reading its answer on return. On
 * the way out the challenge is stored first, since the page may be gone from memory when the
 * answer comes. On the way back the answer is checked against that record and rebuilt into the
 * event that the signer signed, which has to verify. `completeCallback` is given the parser and
 * the function that cleans the address. A good answer yields an auth-only signer, and the bunker
 * link if a fit one came along.
 */
import { type Clock, nowSeconds } from '../../lib/flow/clock.ts';
import { createAuthOnlySigner } from './auth-only-signer.ts';
import { REDIRECT_ANSWER } from './callback-address.ts';
import {
  type CallbackNeeds,
  type CallbackOutcome,
  completeCallback,
  invalid,
  pendingProblem,
} from './login-callback.ts';
import { isHex, LOGIN_PROOF_KIND, verifyAuthEvent } from './login-proof.ts';
import type { LoginStorage } from './login-storage.ts';
import { clearPendingRedirect, type PendingRedirect, storePendingRedirect } from './pending-logins.ts';
import { isBunkerUri } from './remote/signer-links.ts';
import { type SignerAppRequest, signerAppUrl } from './signer-app-url.ts';

/** The signer web application can also take the page's place: it sends the person back with its answer in the address. */

export type RedirectLoginNeeds = Omit<SignerAppRequest, 'issuedAt'> & {
  readonly storage: LoginStorage;
  readonly clock: Clock;
  /** The page's window. */
  readonly host: Pick<Window, 'addEventListener' | 'removeEventListener'> & {
    readonly location: Pick<Location, 'assign'>;
  };
};

/** Leaves the page. Resolves only for a person who came back without an answer, to the page as it was. */
export async function startRedirectLogin(needs: RedirectLoginNeeds): Promise<null> {
  const { challenge, origin, appName, storage, clock, host } = needs;
  // Has to be done before the page is left: without this record the answer is refused as
  // `no-pending-state`.
  await storePendingRedirect(storage, { challenge, origin, appName, createdAt: clock.nowMs() });
  await new Promise<void>((resolve) => {
    const shown = ({ persisted }: PageTransitionEvent) => {
      // `pageshow` also comes with an ordinary load, where `persisted` is false. Only a page
      // restored from the browser's cache still has this promise to resolve.
      if (!persisted) return;
      host.removeEventListener('pageshow', shown);
      resolve();
    };
    host.addEventListener('pageshow', shown);
    host.location.assign(signerAppUrl({ ...needs, issuedAt: nowSeconds(clock) }));
  });
  // Reached only by a person who came back without an answer, whose challenge is then given up.
  await clearPendingRedirect(storage);
  return null;
}

const LONGEST_NAME = 128;
const LONGEST_PICTURE = 500;
const SHORTEST_LINK = 9;
const LONGEST_LINK = 8192;

/** What the signer puts into the proof besides, in this order, where it is fit to be there. */
const PICTURE_TAGS: readonly (readonly [name: string, isFit: (text: string) => boolean])[] = [
  ['avatar_hash', (text) => isHex(text, 64)],
  ['avatar_url', (text) => text.length <= LONGEST_PICTURE],
  ['avatar_key', (text) => isHex(text, 64)],
];

/**
 * The names that are taken out of the address. A new parameter of the answer has to be added here,
 * or it stays visible there; names of the page's own are kept.
 */
const PARAMETERS: ReadonlySet<string> = new Set([
  ...REDIRECT_ANSWER,
  'npub',
  'warnings',
  'fromNP',
  'display_name',
  't',
  'bunker',
  ...PICTURE_TAGS.map(([name]) => name),
]);

export const completeRedirectCallback = (needs: CallbackNeeds): Promise<CallbackOutcome> =>
  completeCallback(needs, parseRedirectCallback, withoutRedirectCallback);

function parseRedirectCallback(
  query: URLSearchParams,
  pending: PendingRedirect | null,
  pageOrigin: string,
  nowMs: number,
): CallbackOutcome {
  // The order matters: an ordinary visit is no failed sign-in, and a refusal counts as one even
  // when no pending record is found.
  if (!REDIRECT_ANSWER.some((name) => query.has(name))) return { kind: 'no-callback' };
  if (query.get('error') === 'denied') return { kind: 'denied' };
  const problem = pendingProblem(pending, pageOrigin, nowMs);
  if (!pending || problem) return invalid(problem ?? 'no-pending-state');

  // A missing parameter becomes an empty text, which the checks below refuse by name. Lower case
  // lets an answer in capitals pass.
  const [pubkey, sig, id, t = ''] = ['pubkey', 'signature', 'eventId', 't'].map(
    (name) => query.get(name)?.toLowerCase() ?? '',
  );
  if (!isHex(pubkey, 64)) return invalid('pubkey-malformed');
  if (!isHex(sig, 128)) return invalid('signature-malformed');
  if (!isHex(id, 64)) return invalid('eventId-malformed');
  if (!/^\d+$/.test(t)) return invalid('t-required');
  // Digits alone can still be too many: 400 nines become Infinity.
  if (!Number.isFinite(Number(t))) return invalid('t-malformed');

  const { challenge, origin } = pending;
  // The event id covers the tags and their order, so they must be rebuilt just as they were
  // signed. An unfit picture is left out, as the signer is expected to have done.
  const pictureTags = PICTURE_TAGS.flatMap(([name, isFit]) => {
    const text = fitting(query, name, isFit);
    return text === undefined ? [] : [[name, text]];
  });
  const tags = [['challenge', challenge], ['origin', origin], ...pictureTags];
  // the address has all of the proof but what this page said itself
  const authEvent = { id, pubkey, created_at: Number(t), kind: LOGIN_PROOF_KIND, tags, content: '', sig };
  const check = verifyAuthEvent(authEvent, { challenge, origin, nowMs });
  if (!check.valid) return invalid(check.error);

  // Name and link are not part of the signed event. An unfit one is dropped and the sign-in goes
  // on: a name of 129 characters gives undefined.
  const displayName = fitting(query, 'display_name', (text) => text !== '' && text.length <= LONGEST_NAME);
  const isLink = (text: string) => text.length >= SHORTEST_LINK && text.length <= LONGEST_LINK && isBunkerUri(text);
  return {
    kind: 'session',
    session: { pubkey, method: 'redirect', signer: createAuthOnlySigner(pubkey), authEvent, displayName },
    bunkerUri: fitting(query, 'bunker', isLink),
  };
}

/**
 * Takes the first value of a repeated name. An empty value is not a missing one, so `isFit`
 * decides about it: an empty `avatar_url` does become a tag.
 */
function fitting(query: URLSearchParams, name: string, isFit: (text: string) => boolean): string | undefined {
  const text = query.get(name);
  return text !== null && isFit(text) ? text : undefined;
}

const withoutRedirectCallback = (query: URLSearchParams): URLSearchParams =>
  new URLSearchParams([...query].filter(([name]) => !PARAMETERS.has(name)));
