// Callers handle these failures differently. Every other error of a room is a plain `Error` with a full sentence.

export type RenewalFailure = 'left' | 'cannot-renew' | 'signer' | 'signer-slow' | 'storage';

/** This device has no valid credential for the room, so it cannot write. */
export class CredentialRenewalError extends Error {
  override readonly name = 'CredentialRenewalError';
  readonly reason: RenewalFailure;

  constructor(reason: RenewalFailure, message: string, options?: ErrorOptions) {
    super(message, options);
    this.reason = reason;
  }
}

/** This device's credential for the room has expired and can no longer be used. */
export class CredentialExpiredError extends Error {
  override readonly name = 'CredentialExpiredError';
}

/** A new credential was signed, but this device could not store it. The next attempt offers the same one again. */
export class CredentialRetentionError extends Error {
  override readonly name = 'CredentialRetentionError';
}

/** Why this device does not get the room's newer keys. */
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

/** The room has a new key, and this device did not get it. */
export class EpochUnreachableError extends Error {
  override readonly name = 'EpochUnreachableError';
  /** The room's authority is online, but this person has not been admitted yet. */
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

/** The person's signer failed, so it is unknown whether the copy is valid. The caller may try again. */
export class RekeySignerError extends Error {
  override readonly name = 'RekeySignerError';

  constructor(cause: unknown) {
    super('The signer could not open its rekey copy', { cause });
  }
}

/** A question was refused, or its answer cannot be accepted, because of their dates. */
export const WRONG_CLOCK = 'This computer’s clock seems to be wrong. Set the clock, then try again.';

/** For a room that has reached its end date. A room that its owner closed early has another message. */
export const ROOM_PAST_END_MESSAGE = 'this conference room has ended';

/** The error for callers that still wait for admission when the session leaves. */
export const admissionCancelled = (): Error => new Error('room admission cancelled');

/** Signers and storage may throw any value, also errors of another window. */
export function messageOf(error: unknown, otherwise: string): string {
  const { message } = Object(error) as { readonly message?: unknown };
  return typeof message === 'string' && message ? message : otherwise;
}
