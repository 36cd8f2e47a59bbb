import { expect, test, vi } from 'vitest';
import { createMember, NOW } from '../wire/wire-fixture.ts';
import { signStateOffThread } from './sign-off-thread.ts';
import type { StateToSign } from './sign-state.ts';
import { boardCalled } from './snapshot-fixture.ts';

test('a snapshot is signed on another thread, and on the page when its script is missing', async () => {
  const { epoch, device, cred: credential, cert: certificate } = await createMember();
  const { state, svh } = boardCalled('Tea');
  const activity = {
    boardId: '0b6e1f0a-3c5d-4e7f-8a9b-0c1d2e3f4a5b',
    device,
    epochKeys: epoch,
    credential,
    certificate,
  };
  const signer = { activity, deviceSecretKey: new Uint8Array(32).fill(2), at: NOW };
  const request: StateToSign = { signer, state, what: 'snapshot' };
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  expect(await signStateOffThread(request)).toMatchObject({ svh, snapshot: [{ createdAt: NOW }], note: [{}] });
  await expect(signStateOffThread({ ...request, state: new Uint8Array([9]) })).rejects.toThrow();
  expect(warn).not.toHaveBeenCalled();

  const openWorker = () => new Worker('/missing.js', { type: 'module' });
  expect(await signStateOffThread(request, openWorker)).toMatchObject({ svh });
  expect(warn).toHaveBeenCalled();
});
