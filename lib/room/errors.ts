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

/** A new credential was signed, but this device could not keep it. The next attempt offers the same one again. */
export class CredentialRetentionError extends Error {
  override readonly name = 'CredentialRetentionError';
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
