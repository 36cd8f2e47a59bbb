import { expect, test, vi } from 'vitest';
import { createLocalSignerFromNsec } from '../../../../obrin-login/src/local-signer.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import type { Account } from '../../account/account-context.ts';
import { deviceInMemory } from '../../records/records-fixture.ts';
import { chooseFileServer } from '../storage-plan.ts';
import { createOwnServer } from './own-server.ts';

test('a file server hears nothing of another account to which the person has switched their extension', async () => {
  const [ann, other] = ['3', '4'].map((digit) => createLocalSignerFromNsec(digit.padStart(64, '0')));
  const signer = { ...ann, signEvent: other?.signEvent };
  const load = vi.fn<typeof fetch>();
  const store = deviceInMemory();
  chooseFileServer(store, 'https://files.example');
  const server = createOwnServer({
    store,
    defaultServer: undefined,
    account: { current: { pubkey: ann?.pubkey, signer } as unknown as Account, generation: 1 },
    clock: createFakeClock(),
    fetch: load,
  })();
  const envelope = new Blob(['sealed']);
  await expect(server?.keep(envelope, 'ab'.repeat(32))).rejects.toThrow('signed for another account');
  expect(load).not.toHaveBeenCalled();
});
