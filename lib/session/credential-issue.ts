import { wipe } from '../crypto/bytes.ts';
import { nowSeconds } from '../flow/clock.ts';
import type { EventSigner, NostrEvent } from '../nostr/event.ts';
import { createDeviceCredential, credentialExpiry } from '../room/credentials/device-credential.ts';
import { generateDeviceKeys } from '../room/credentials/local-identity.ts';
import { admissionCancelled, CredentialRetentionError, messageOf } from '../room/errors.ts';
import type { SealSecrets } from './seal-secrets.ts';
import type { SessionContext } from './session-context.ts';
import type { PersonHere } from './session-options.ts';

export const CREDENTIAL_LIFE_SECONDS = 12 * 60 * 60;

/** A credential with the secret half of the seal key that it names. */
type Issued = { readonly credential: NostrEvent; readonly sealSk: Uint8Array };

export type CredentialIssue = {
  /**
   * Asks the person to sign a credential for this device, and stores it before it is used. Callers who ask meanwhile get the
   * same one.
   */
  next(): Promise<NostrEvent>;
  /** Call this after the session has left. It waits for running storage, but never for the signer, which may not answer at all. */
  close(): Promise<void>;
};

export function createCredentialIssue(
  context: SessionContext,
  person: PersonHere,
  seals: SealSecrets,
): CredentialIssue {
  const { roomId, device, clock, signal } = context;
  const identity: EventSigner = {
    pubkey: person.identity.pubkey,
    signEvent: (event) => person.identity.signEvent(event, signal),
  };
  /** Signed, but not stored yet. It is offered to storage again before the person has to sign another one. */
  let pending: Issued | null = null;
  let running: Promise<NostrEvent> | null = null;
  let storing: Promise<void> | null = null;

  async function sign(): Promise<Issued> {
    if (!context.live()) throw admissionCancelled();
    const { secretKey: sealSk, pubkey: seal } = generateDeviceKeys();
    const now = nowSeconds(clock);
    const expiresAt = now + CREDENTIAL_LIFE_SECONDS;
    try {
      return {
        credential: await createDeviceCredential({ identity, devicePubkey: device, roomId, expiresAt, now, seal }),
        sealSk,
      };
    } catch (error) {
      wipe(sealSk);
      throw error;
    }
  }

  async function store({ credential, sealSk }: Issued): Promise<void> {
    const copy = sealSk.slice();
    try {
      await person.retainCredential?.(credential, copy);
    } catch (error) {
      throw new CredentialRetentionError(messageOf(error, 'device credential retention failed'), { cause: error });
    } finally {
      wipe(copy);
    }
  }

  async function issue(): Promise<NostrEvent> {
    const issued = pending ?? (await sign());
    pending = issued;
    if (context.live()) {
      storing = store(issued);
      await storing;
    }

    pending = null;
    const { credential, sealSk } = issued;
    const isOver = credentialExpiry(credential) <= nowSeconds(clock);
    if (context.live() && !isOver) {
      seals.add(sealSk);
      return credential;
    }
    wipe(sealSk);
    throw context.live()
      ? new CredentialRetentionError('retained device credential expired before use')
      : admissionCancelled();
  }

  return {
    next() {
      running ??= issue().finally(() => {
        running = null;
      });
      return running;
    },
    async close() {
      await storing?.catch(() => {}); // the caller that asked for the credential gets the error
      wipe(pending?.sealSk);
      pending = null;
    },
  };
}
