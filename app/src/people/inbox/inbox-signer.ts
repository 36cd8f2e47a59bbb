import { parseJson } from '../../../../lib/parse-json.ts';
import { isPassingFailure } from '../../../../obrin-login/src/nip07-signer.ts';
import { SIGNER_REFUSAL } from '../../../../obrin-login/src/remote/nip46-messages.ts';
import type { Account } from '../../account/account-context.ts';
import { type CaptureNeeds, captureAccountSigner } from '../../account/account-signer.ts';
import type { OpeningFailure } from './open-copies.ts';

export type InboxSigner = {
  /** The key lies on this device: it may be used as often as one likes. */
  readonly isHere: boolean;
  decrypt(author: string, payload: string): Promise<string>;
  judge(failure: unknown): OpeningFailure;
};

const REFUSAL = /denied|reject|permission|not allowed|approval/i;

/** Opens private messages with the account's key, whatever holds it. Null for a signer that cannot. */
export function inboxSigner(
  account: Account,
  needs: Omit<CaptureNeeds, 'encrypts' | 'allowPastedKey'>,
): InboxSigner | null {
  const capture = () => captureAccountSigner(account, { ...needs, encrypts: true, allowPastedKey: true });
  if (!capture()) return null;
  return {
    isHere: account.method === 'nsec',
    async decrypt(author, payload) {
      const signer = capture();
      if (!signer) throw new Error('The account’s signer has gone.');
      const text = await signer.decrypt(author, payload, () => true);
      // some signers say there what went wrong; a stranger may have written it, so its words are not looked at
      if (parseJson(text) === undefined)
        throw Object.assign(new Error('No layer of a message.'), { name: SIGNER_REFUSAL });
      return text;
    },
    // the failure of a signer that has gone says nothing about the request
    judge: (failure) => (capture() ? judge(failure, account.method) : 'trouble'),
  };
}

function judge(failure: unknown, method: Account['method']): OpeningFailure {
  const { name, message } = failure as Partial<Error>;
  if (method === 'nsec') return 'copy';
  const isAnswer = method === 'nip07' ? !isPassingFailure(failure) : name === SIGNER_REFUSAL;
  if (!isAnswer) return 'trouble';
  if (REFUSAL.test(String(message ?? failure))) return 'refused';
  // signers fail alike for themselves and for what they were given
  return 'unclear';
}
