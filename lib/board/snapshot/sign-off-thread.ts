import type { Checked } from '../wire/checked.ts';
import { type SignedState, type StateToSign, signState } from './sign-state.ts';

type SignWorker = Pick<Worker, 'postMessage' | 'onmessage' | 'onmessageerror' | 'onerror' | 'terminate'>;

export type SignState = (request: StateToSign) => Promise<SignedState>;

const openSigner = (): SignWorker =>
  new Worker(new URL('./sign-worker.ts', import.meta.url), { type: 'module', name: 'snapshot-sign' });

/** Signs a snapshot or a note as `signState` does, but on another thread. */
export async function signStateOffThread(request: StateToSign, openWorker = openSigner): Promise<SignedState> {
  const signed = await askWorker(request, openWorker).catch((error) => {
    console.warn('A board is signed on the page:', error);
    return null;
  });
  if (!signed) return signState(request);
  if (!signed.ok) throw new Error(signed.reason);
  return signed.value;
}

/** Fails when the thread itself does, as when its script is missing. */
async function askWorker(
  { signer, state, what, blob }: StateToSign,
  openWorker: () => SignWorker,
): Promise<Checked<SignedState>> {
  const { boardId, device, epochKeys, credential, certificate } = signer.activity;
  const activity = { boardId, device, epochKeys, credential, certificate };
  const worker = openWorker();
  try {
    return await new Promise((resolve, reject) => {
      worker.onmessage = ({ data }: MessageEvent<Checked<SignedState>>) => resolve(data);
      worker.onmessageerror = () => reject(new Error('Its answer could not be read.'));
      worker.onerror = ({ message }) => reject(new Error(message || 'The worker failed.'));
      worker.postMessage({ signer: { ...signer, activity }, state, what, blob } satisfies StateToSign);
    });
  } finally {
    worker.terminate();
  }
}
