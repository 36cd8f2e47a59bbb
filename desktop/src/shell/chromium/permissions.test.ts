import { expect, test, vi } from 'vitest';
import { createPermissions, type PermissionNeeds } from './permissions.ts';

test('a person who has allowed the local network is asked no more, also when a busy engine reports another blocked connection late', async () => {
  const answers = [false, true];
  const localNetwork = vi.fn(async () => answers.shift() ?? false);
  const send = vi.fn(async () => {});
  const connection = { browser: { send } } as unknown as PermissionNeeds['connection'];
  const rules = { permissions: [], localNetwork };
  const permissions = createPermissions({ connection, origin: 'https://app.example', rules, localNetwork: false });
  const session = new Set<(event: object) => void>();
  permissions.watch({ session: { on: (_: string, hear: () => void) => session.add(hear) } } as never);
  const questionsAfterBlocking = async () => {
    for (const hear of session) hear({ entry: { text: 'net::ERR_BLOCKED_BY_LOCAL_NETWORK_ACCESS_CHECKS' } });
    await new Promise((resolve) => setTimeout(resolve));
    return localNetwork.mock.calls.length;
  };
  expect([await questionsAfterBlocking(), await questionsAfterBlocking()]).toEqual([1, 2]);
  expect(send).toHaveBeenCalledOnce();
  expect(await questionsAfterBlocking()).toBe(2);
});
