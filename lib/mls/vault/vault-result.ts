import { FormatError, type FormatFault } from '../formats/canonical-reader.ts';

export type VaultRefusal =
  /** Something on which the call relied has changed meanwhile. */
  | 'stale'
  | 'unauthorised'
  | 'malformed'
  | 'expired'
  | 'revoked'
  /** The same operation was asked for before, with other content. */
  | 'replay'
  /** The person refused. */
  | 'denied'
  /** Too many requests are under way, or the clock went back. */
  | 'busy'
  /** This browser can never be used again: it is damaged, or does not hold the newest state. */
  | 'restore-fenced'
  /** The witness has still to confirm what this browser holds. */
  | 'witness-pending'
  | 'unsupported';

export type Refused = { readonly ok: false; readonly refusal: VaultRefusal };
export type VaultResult<T> = { readonly ok: true; readonly value: T } | Refused;

export const granted = <T>(value: T): VaultResult<T> => ({ ok: true, value });
export const refused = (refusal: VaultRefusal): Refused => ({ ok: false, refusal });

const REFUSALS: Partial<Record<FormatFault, VaultRefusal>> = {
  UnsupportedVersion: 'unsupported',
  CredentialRevoked: 'revoked',
  CredentialExpired: 'expired',
  BindingExpired: 'expired',
  CredentialNotPersonScoped: 'unauthorised',
  CredentialWrongIdentity: 'unauthorised',
  CredentialWrongDevice: 'unauthorised',
  CredentialNotYetValid: 'unauthorised',
  CredentialLifetimeTooLong: 'unauthorised',
  BindingOutlivesCredential: 'unauthorised',
};

export const refusalForFormatError = (error: unknown): VaultRefusal =>
  (error instanceof FormatError && REFUSALS[error.code]) || 'malformed';
