// Callers tell these failures apart. Every other error of a room is a plain one whose message says it all.

export type RenewalFailure = 'left' | 'cannot-renew' | 'signer' | 'signer-slow' | 'storage';

/** This device has no valid credential for the room now, so it cannot write. */
export class CredentialRenewalError extends Error {
  override readonly name = 'CredentialRenewalError';
  readonly reason: RenewalFailure;

  constructor(reason: RenewalFailure, message: string, options?: ErrorOptions) {
    super(message, options);
    this.reason = reason;
  }
}

/** The credential that this device has for the room has run out, and is of no use any more. */
export class CredentialExpiredError extends Error {
  override readonly name = 'CredentialExpiredError';
}

/** A new credential was signed, but this device could not keep it. The next attempt offers the same one again. */
export class CredentialRetentionError extends Error {
  override readonly name = 'CredentialRetentionError';
}

/** Why nobody hands this device the room's newer keys. */
export type EpochRefusal = 'removed' | 'closed' | 'unknown';

const REFUSALS: Readonly<Record<EpochRefusal, string>> = {
  removed: 'you were removed from this room',
  closed: 'this room has been closed',
  unknown: 'nobody in this room has let you in yet',
};

export class EpochRefusedError extends Error {
  override readonly name = 'EpochRefusedError';
  readonly refused: EpochRefusal;

  constructor(refused: EpochRefusal) {
    super(REFUSALS[refused]);
    this.refused = refused;
  }
}

/** The room has moved to a new key, and this device was not given it. */
export class EpochUnreachableError extends Error {
  override readonly name = 'EpochUnreachableError';
  /** The room's authority is there, but nobody has let this person in. */
  readonly unknown: boolean;

  constructor(cause: unknown) {
    const unknown = cause instanceof EpochRefusedError && cause.refused === 'unknown';
    super(
      unknown
        ? 'this room has not let this device in yet: waiting for a member to let it in'
        : 'this room has moved to a new key, and no member could bring this device up to date',
      { cause },
    );
    this.unknown = unknown;
  }
}

/** The person's signer failed, so nobody knows yet whether the copy is good. It may be tried again. */
export class RekeySignerError extends Error {
  override readonly name = 'RekeySignerError';

  constructor(cause: unknown) {
    super('The signer could not open its rekey copy', { cause });
  }
}

/** Not the same as a room that somebody ended before its time. */
export const ROOM_PAST_END_MESSAGE = 'this conference room has ended';

/** For whoever still waits when the session leaves. */
export const admissionCancelled = (): Error => new Error('room admission cancelled');

/** Signers and storage may fail with anything, also with errors of another window. */
export function messageOf(error: unknown, otherwise: string): string {
  const { message } = Object(error) as { readonly message?: unknown };
  return typeof message === 'string' && message ? message : otherwise;
}
