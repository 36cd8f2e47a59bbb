import { wipe } from '../../crypto/bytes.ts';
import { messageOf } from '../../message-of.ts';
import type { Checked } from '../wire/checked.ts';
import { type SignedState, type StateToSign, signState } from './sign-state.ts';

const page = globalThis as unknown as Pick<Worker, 'postMessage' | 'onmessage'>;

page.onmessage = ({ data }: MessageEvent<StateToSign>) => {
  let answer: Checked<SignedState>;
  try {
    answer = { ok: true, value: signState(data) };
  } catch (error) {
    answer = { ok: false, reason: messageOf(error) };
  }
  wipe(data.signer.deviceSecretKey);
  wipe(data.signer.activity.epochKeys.key);
  page.postMessage(answer);
};
