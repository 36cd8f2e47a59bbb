import { expect, test, vi } from 'vitest';
import { createSignerApproval } from './signer-approval.ts';

test('a signer’s approval page opens when the person agrees; who declined is left in peace until they sign in', async () => {
  const confirmAction = vi.fn(async () => false);
  const open = vi.fn();
  const approval = createSignerApproval({ dialogs: { confirmAction }, window: { open } });
  await approval.ask('https://signer.example/approve/1');
  await approval.ask('https://signer.example/approve/2');
  expect(confirmAction).toHaveBeenCalledOnce();

  approval.allow();
  confirmAction.mockResolvedValue(true);
  await approval.ask('https://signer.example/approve/3');
  expect(open.mock.calls).toEqual([['https://signer.example/approve/3', '_blank', 'noopener,noreferrer']]);
});
