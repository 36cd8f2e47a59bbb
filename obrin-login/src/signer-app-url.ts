import type { Seconds } from '../../lib/flow/clock.ts';

export type SignerAppRequest = {
  readonly challenge: string;
  /** Of the page that asks. */
  readonly origin: string;
  readonly appName: string;
  /** Where the signer application sends the person back to. */
  readonly callback: string;
  /** The origin of the signer web application. */
  readonly signerApp: string;
  readonly issuedAt: Seconds;
};

/** The address at which the signer web application asks the person whether they want to sign in. */
export function signerAppUrl(
  { challenge, origin, appName, callback, signerApp, issuedAt }: SignerAppRequest,
  answerOver: readonly (readonly [name: string, value: string])[] = [],
): string {
  const query = new URLSearchParams({ auth: '1', challenge, origin, name: appName, callback, t: String(issuedAt) });
  for (const [name, value] of answerOver) query.append(name, value);
  return `${signerApp}/?${query}`;
}
