import type { EventSigner, NostrEvent } from '../../nostr/event.ts';
import {
  createDeviceCredential,
  PERSON_CREDENTIAL_MAX_SECONDS,
  RestampedCredentialExpiryError,
} from './device-credential.ts';

const HOUR_SECONDS = 60 * 60;

/** An hour less than anybody accepts is left for signers whose clock is behind, and for readers whose clock is. */
const LIFETIME_SECONDS = PERSON_CREDENTIAL_MAX_SECONDS - HOUR_SECONDS;

/** For a signer whose clock is further behind. */
const SHORTER_LIFETIME_SECONDS = LIFETIME_SECONDS - HOUR_SECONDS;

type PersonCredentialTerms = {
  readonly identity: EventSigner;
  readonly devicePubkey: string;
  /** Whole seconds. */
  readonly now: number;
};

/** Has the person vouch for a device, wherever they act. */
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
