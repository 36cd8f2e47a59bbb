import { type Clock, nowSeconds, type Seconds } from '../flow/clock.ts';
import type { NostrEvent } from '../nostr/event.ts';
import { credentialExpiry, verifyDeviceCredential } from '../room/credentials/device-credential.ts';
import { credentialSealKey } from '../room/credentials/seal-keys.ts';
import { CredentialRenewalError, CredentialRetentionError, messageOf } from '../room/errors.ts';
import { CREDENTIAL_LIFE_SECONDS, createCredentialIssue } from './credential-issue.ts';
import { createSealSecrets } from './seal-secrets.ts';
import type { SessionContext } from './session-context.ts';
import type { PersonElsewhere, PersonHere } from './session-options.ts';

/** This device's credential for the room, which is kept valid as long as the session lasts. */
export type DevicePass = {
  /** The credential with which the device enters. */
  admit(): Promise<NostrEvent>;
  /**
   * Renews the credential in the background when that is due. Call it regularly, because timers stand still while the computer
   * sleeps.
   */
  check(): void;
  /** A credential that is valid for sending now. Call this only after `admit`. Rejects with `CredentialRenewalError`. */
  ensure(options?: { readonly timeoutMs?: number }): Promise<NostrEvent>;
  /** The keys that open copies which others sealed for this device, newest first. */
  sealSks(): readonly Uint8Array[];
  /** Call this after the session has left. */
  close(): Promise<void>;
};

const RENEW_BEFORE_SECONDS = CREDENTIAL_LIFE_SECONDS / 2;
const RETRY_SECONDS = 60;
/** A credential that expires sooner than this is not resumed, because a new one would be needed too soon. */
const SHORTEST_RESUMED_SECONDS = 600;

export const leftTheRoom = () => new CredentialRenewalError('left', 'this session has left the room');

/** For a credential that was issued elsewhere. Once it has expired, this device only reads. */
export function createFixedPass({ clock }: SessionContext, { credential }: PersonElsewhere): DevicePass {
  return {
    admit: async () => credential,
    check() {},
    sealSks: () => [],
    async ensure() {
      if (nowSeconds(clock) < credentialExpiry(credential)) return credential;
      throw new CredentialRenewalError('cannot-renew', 'this device cannot renew its own credential');
    },
    async close() {},
  };
}

/** For a person whose signer is available. `onRenewed` gets each credential that replaces another. */
export function createRenewedPass(
  context: SessionContext,
  person: PersonHere,
  onRenewed: (credential: NostrEvent) => void,
): DevicePass {
  const { clock, roomId, device, host } = context;
  const seals = createSealSecrets();
  for (const secret of person.sealKeys ?? []) seals.add(secret.slice());
  const issue = createCredentialIssue(context, person, seals);

  let current: NostrEvent | null = null;
  let renewing: Promise<NostrEvent> | null = null;
  let failedAt = Number.NEGATIVE_INFINITY;
  let stopTimer = () => {};

  function resumable(credential: NostrEvent): boolean {
    const now = nowSeconds(clock);
    const check = verifyDeviceCredential(credential, { roomId, now });
    if (!check.ok || check.device !== device || check.participant !== person.identity.pubkey.toLowerCase())
      return false;
    if (credentialExpiry(credential) < now + SHORTEST_RESUMED_SECONDS) return false;
    const sealKey = credentialSealKey(credential);
    // without the secret, this device could not open copies that others seal for it
    return sealKey === null || seals.has(sealKey);
  }

  const renewalPoint = (credential: NostrEvent) => credentialExpiry(credential) - RENEW_BEFORE_SECONDS;

  function renewIn(seconds: Seconds): void {
    stopTimer();
    if (context.live()) stopTimer = host.timers.after('renewal', Math.max(0, seconds) * 1000, renewInBackground);
  }

  function use(credential: NostrEvent): void {
    current = credential;
    renewIn(renewalPoint(credential) - nowSeconds(clock));
  }

  function renew(): Promise<NostrEvent> {
    renewing ??= renewNow().finally(() => {
      renewing = null;
    });
    return renewing;
  }

  async function renewNow(): Promise<NostrEvent> {
    try {
      const credential = await issue.next();
      use(credential);
      onRenewed(credential);
      return credential;
    } catch (error) {
      failedAt = nowSeconds(clock);
      renewIn(RETRY_SECONDS);
      throw error;
    }
  }

  /** A failure is not reported yet: the old credential may still be valid, and the next attempt is already scheduled. */
  const renewInBackground = () => void renew().catch(() => {});

  function check(): void {
    const now = nowSeconds(clock);
    if (current && now >= renewalPoint(current) && now - failedAt >= RETRY_SECONDS) renewInBackground();
  }

  return {
    check,
    sealSks: seals.all,
    async admit() {
      const { resume } = person;
      const credential = resume && resumable(resume) ? resume : await issue.next();
      use(credential);
      return credential;
    },
    async ensure({ timeoutMs } = {}) {
      if (current && nowSeconds(clock) < credentialExpiry(current)) {
        check();
        return current;
      }
      try {
        return await answerWithin(renew(), timeoutMs, clock);
      } catch (error) {
        throw context.live() ? renewalError(error) : leftTheRoom();
      }
    },
    async close() {
      stopTimer();
      seals.wipe();
      await issue.close();
    },
  };
}

function renewalError(error: unknown): CredentialRenewalError {
  if (error instanceof CredentialRenewalError) return error;
  return error instanceof CredentialRetentionError
    ? new CredentialRenewalError('storage', 'the renewed credential could not be kept on this device', { cause: error })
    : new CredentialRenewalError('signer', messageOf(error, 'the signer did not renew this device'), { cause: error });
}

/** Limits the wait. The renewal itself continues afterwards. */
function answerWithin<T>(answer: Promise<T>, timeoutMs: number | undefined, clock: Clock): Promise<T> {
  if (timeoutMs === undefined) return answer;
  return new Promise((resolve, reject) => {
    const slow = () => reject(new CredentialRenewalError('signer-slow', 'the signer has not answered yet'));
    const stop = clock.later(slow, timeoutMs);
    void answer.finally(stop).then(resolve, reject);
  });
}
