import type { SessionMethod } from '../../../obrin-login/src/login-types.ts';
import type { NotReady } from '../../../obrin-login/src/signer-readiness.ts';

const NO_ENCRYPTION = 'This signer can’t encrypt for boards. Try Obrin, or a browser extension that supports NIP-44.';
const NO_SIGNING = 'This signer can’t sign for boards. Try Obrin or a browser extension.';

/** Why nobody can use boards with a signer. */
export const signerProblem = (reason: NotReady): string =>
  reason === 'encryption-unavailable' ? NO_ENCRYPTION : NO_SIGNING;

/** As in "You signed in with …". */
export const SIGNER_LABELS: Readonly<Record<SessionMethod, string>> = {
  nip07: 'a browser extension',
  amber: 'Amber',
  bunker: 'a remote signer',
  // the same, as long as it has not been reached
  redirect: 'a remote signer',
  nsec: 'a pasted key',
};
