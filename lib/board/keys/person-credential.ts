import type { EventSigner, NostrEvent } from '../../nostr/event.ts';
import { createDeviceCredential, RestampedCredentialExpiryError, verifyDeviceCredential } from '../../session/kit.ts';

/** Thirty days are the most that anybody accepts. An hour is left for signers whose clock is behind. */
const LIFETIME_SECONDS = 30 * 24 * 60 * 60 - 60 * 60;

/** For a signer whose clock is further behind. */
const SHORTER_LIFETIME_SECONDS = LIFETIME_SECONDS - 60 * 60;

const TAG_NAMES = 'd,device,expiration,scope';

type PersonCredentialTerms = {
  readonly identity: EventSigner;
  readonly devicePubkey: string;
  /** Whole seconds. */
  readonly now: number;
};

/** Has the person vouch for a device, for all their boards. */
export async function issuePersonCredential(terms: PersonCredentialTerms): Promise<NostrEvent> {
  const { identity, devicePubkey, now } = terms;
  let cause: unknown;
  for (const lifetime of [LIFETIME_SECONDS, SHORTER_LIFETIME_SECONDS]) {
    try {
      return await createDeviceCredential({ identity, devicePubkey, scope: 'person', expiresAt: now + lifetime, now });
    } catch (error) {
      if (!(error instanceof RestampedCredentialExpiryError)) throw error;
      cause = error;
    }
  }
  throw new Error('person credential pairing failed after one retry', { cause });
}

/** Boards take these credentials in one form only, unlike rooms. */
export function verifyPersonCredential(
  credential: NostrEvent,
  expected: { readonly identity: string; readonly now: number },
): ReturnType<typeof verifyDeviceCredential> {
  const { tags } = credential;
  const isInOrder = tags.map(([name]) => name).join() === TAG_NAMES && tags.every((tag) => tag.length === 2);
  if (!isInOrder || tags[3]?.[1] !== 'person') {
    return { ok: false, reason: 'tags not exactly d, device, expiration, scope in order' };
  }
  return verifyDeviceCredential(credential, expected);
}
