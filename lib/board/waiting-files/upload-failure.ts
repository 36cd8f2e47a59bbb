/** Why a file server did not take a file. */
export type UploadFailure = { readonly server: string; readonly reason: UploadReason };

export type UploadReason =
  | 'too-large'
  | 'unsupported-type'
  | 'payment-required'
  | 'auth-refused'
  | 'bad-answer'
  | 'not-https'
  | 'auth-expired-in-transfer'
  | 'refused'
  | PassingReason;

/** The server may take the same file later. After any other reason, only a person can change something. */
type PassingReason = 'unavailable' | 'rate-limited';

const PASSING: ReadonlySet<UploadReason> = new Set(['unavailable', 'rate-limited'] satisfies PassingReason[]);

const REASONS = new Map<number, UploadReason>([
  [402, 'payment-required'],
  [403, 'auth-refused'],
  [413, 'too-large'],
  [415, 'unsupported-type'],
  [429, 'rate-limited'],
]);

export const mayPass = (reason: UploadReason): boolean => PASSING.has(reason);

/** What a server says when it is asked about an upload. Null lets that begin: many servers don't know the question. */
export const reasonBefore = (status: number): UploadReason | null =>
  status === 400 || status === 411 ? 'refused' : (REASONS.get(status) ?? null);

export function reasonAfter(status: number): UploadReason {
  if (status === 401) return 'auth-refused';
  return REASONS.get(status) ?? (status >= 500 ? 'unavailable' : 'refused');
}
