import { expect, test, vi } from 'vitest';
import { createLocalSignerFromNsec } from '../../../obrin-login/src/local-signer.ts';
import { PUBKEY_1, PUBKEY_2, SECRET_1 } from '../../../obrin-login/src/login-fixture.ts';
import type { SignerSession } from '../../../obrin-login/src/login-types.ts';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { personInMemory } from '../records/records-fixture.ts';
import { createAccountContext } from './account-context.ts';
import { whoAsks } from './who-goes-in.ts';

test('a guest who asks to be let in proves who they are with their own signer, or asks without a proof', async () => {
  const signer = createLocalSignerFromNsec(SECRET_1);
  const ann = { pubkey: PUBKEY_1, method: 'bunker', signer } as SignerSession;
  /** The page names one person, and then somebody's signer answers, or nobody's. */
  async function ask(remembered: string | null, answers: SignerSession | null) {
    const read = () => (remembered ? ({ pubkey: remembered, method: 'bunker' } as const) : null);
    const account = createAccountContext({ read, write() {}, forget() {} });
    const reconnect = vi.fn(() => account.replace(answers));
    const asks = await whoAsks({ account, clock: createFakeClock(), store: personInMemory() }, reconnect);
    return { ...asks, reconnect };
  }

  expect(await ask(PUBKEY_1, ann)).toMatchObject({ participant: PUBKEY_1, identity: { pubkey: PUBKEY_1 } });
  expect(await ask(PUBKEY_1, null)).toMatchObject({ participant: PUBKEY_1, identity: null });
  expect(await ask(PUBKEY_2, ann)).toMatchObject({ participant: PUBKEY_2, identity: null });
  const visitor = await ask(null, null);
  expect(visitor.identity?.pubkey).toBe(visitor.participant);
  expect(visitor.reconnect).not.toHaveBeenCalled();
});
