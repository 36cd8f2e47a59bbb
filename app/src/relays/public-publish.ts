import { newSecretKey, publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import { messageOf } from '../../../lib/message-of.ts';
import { type NostrEvent, signEvent } from '../../../lib/nostr/event.ts';
import type { GuardedOptions, RelayPool } from '../../../lib/nostr/relay-pool.ts';

export type PublicPublication = {
  /** A message that is sealed for one person. */
  readonly event: NostrEvent;
  /** That person's inbox relays. */
  readonly relays: readonly string[];
  /** Whether the message may still go out. */
  isCurrent(): boolean;
  /** Write-only, to this relay alone. */
  openPool(url: string): Pick<RelayPool, 'publishGuarded' | 'close'>;
  onAccepted?(url: string): void;
};

export type PublicDelivery = {
  readonly accepted: readonly string[];
  readonly unaccepted: readonly { readonly url: string; readonly reason: string }[];
};

const CANCELLED = 'Public message cancelled.';
const AUTHENTICATION_MS = 10_000;

/** The relay's own words, after which another key changes nothing. */
const FINAL_REFUSAL = /\b(blocked|banned|restricted|invalid|pow|rate-limited):/;

/** Brings a message to all inbox relays of a person at once. Rejects when none of them took it. */
export async function publishToPublicRelays(publication: PublicPublication): Promise<PublicDelivery> {
  const urls = [...new Set(publication.relays)];
  const refusals = await Promise.all(urls.map((url) => deliver(url, publication)));
  if (!publication.isCurrent()) throw new Error(CANCELLED);
  const unaccepted = urls.flatMap((url, index) => {
    const reason = refusals[index];
    return typeof reason === 'string' ? [{ url, reason }] : [];
  });
  if (unaccepted.length === urls.length) {
    const reasons = unaccepted.map(({ url, reason }) => `${url}: ${reason}`).join('; ');
    throw new Error(`No inbox relay accepted the message (${reasons})`);
  }
  return { accepted: urls.filter((_, index) => refusals[index] === null), unaccepted };
}

/** Gives the reason why the relay did not take the message, or null. */
async function deliver(url: string, publication: PublicPublication): Promise<string | null> {
  const refusal = await attempt(url, publication);
  if (refusal === null || !publication.isCurrent() || FINAL_REFUSAL.test(refusal)) return refusal;
  return attemptAsNobody(url, publication);
}

/** For relays that want to know who writes: they meet a key that belongs to no account and is never used again. */
async function attemptAsNobody(url: string, publication: PublicPublication): Promise<string | null> {
  const secretKey = newSecretKey();
  const identity = {
    pubkey: publicKeyOf(secretKey),
    signEvent: async (event: Parameters<typeof signEvent>[0]) => signEvent(event, secretKey),
  };
  const options = { authentication: [{ url, identity }], authenticationTimeoutMs: AUTHENTICATION_MS };
  try {
    return await attempt(url, publication, options);
  } finally {
    secretKey.fill(0);
  }
}

async function attempt(
  url: string,
  { event, isCurrent, openPool, onAccepted }: PublicPublication,
  options?: GuardedOptions,
): Promise<string | null> {
  if (!isCurrent()) return CANCELLED;
  try {
    const pool = openPool(url);
    try {
      await pool.publishGuarded(event, isCurrent, options);
    } finally {
      pool.close();
    }
  } catch (failure) {
    return messageOf(failure);
  }
  if (isCurrent()) onAccepted?.(url);
  return null;
}
