import type { Seconds } from '../../flow/clock.ts';
import type { EventSigner, NostrEvent } from '../../nostr/event.ts';
import {
  createDeviceCredential,
  PERSON_CREDENTIAL_MAX_SECONDS,
  RestampedCredentialExpiryError,
} from './device-credential.ts';

const HOUR_SECONDS = 60 * 60;

/** An hour less than the longest accepted time, because the clocks of signers and readers may be slow. */
const LIFETIME_SECONDS = PERSON_CREDENTIAL_MAX_SECONDS - HOUR_SECONDS;

/** For a signer whose clock is even slower. */
const SHORTER_LIFETIME_SECONDS = LIFETIME_SECONDS - HOUR_SECONDS;

type PersonCredentialTerms = {
  readonly identity: EventSigner;
  readonly devicePubkey: string;
  readonly now: Seconds;
};

/** Asks the person to sign a credential for a device, for all their rooms and boards. */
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
