import { expect, test, vi } from 'vitest';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { askProgram, type ProgramAnswer } from './ask-program.ts';
import { createKeychain } from './macos/keychain.ts';
import { noticeSleep } from './notice-sleep.ts';
import { createDataProtection } from './windows/data-protection.ts';

type Ask = typeof askProgram;

/** macOS' program for keychains, as far as it is used. */
function createSecurity() {
  const keychain = { isLocked: false, password: '' };
  const seen: string[] = [];
  const ask: Ask = async (_command, args, input = ''): Promise<ProgramAnswer> => {
    seen.push(args.join(' '));
    if (keychain.isLocked) return { code: 36, output: '' };
    if (args[0] === '-i') {
      const [, password = ''] = / -w (\w+)\n$/.exec(input) ?? [];
      keychain.password ||= password;
      return { code: 0, output: '' };
    }
    return keychain.password ? { code: 0, output: `${keychain.password}\n` } : { code: 44, output: '' };
  };
  return { keychain, seen, ask };
}

test('macOS keeps one key, which never stands on a command line; a locked keychain gets no second one', async () => {
  const { keychain, seen, ask } = createSecurity();
  keychain.isLocked = true;
  expect(await createKeychain(ask).available()).toBe(false);
  keychain.isLocked = false;
  const sealed = await Promise.all([createKeychain(ask).seal('one'), createKeychain(ask).seal('two')]);
  expect(await Promise.all(sealed.map(createKeychain(ask).unseal))).toEqual(['one', 'two']);
  expect(keychain.password).toHaveLength(64);
  expect(seen.join()).not.toContain(keychain.password);
  keychain.isLocked = true;
  await expect(createKeychain(ask).unseal(sealed[0])).rejects.toThrow('The keychain did not give the key');
});

test('Windows gets and gives secrets by input and output alone', async () => {
  const ask = vi.fn<Ask>(async (_command, args, input = '') => {
    const isSealed = input.startsWith('sealed00');
    if (isSealed !== args.join().includes('Unprotect')) return { code: 1, output: '' };
    return { code: 0, output: isSealed ? input.slice(8) : `sealed00${input}` };
  });
  const keys = createDataProtection(ask);
  expect(await keys.available()).toBe(true);
  const text = 'a relay’s key!';
  const sealed = await keys.seal(text);
  expect(await keys.unseal(sealed)).toBe(text);
  for (const [, args] of ask.mock.calls) expect(args.join()).not.toContain(Buffer.from(text).toString('base64'));
  ask.mockResolvedValue({ code: 1, output: '' });
  expect(await keys.available()).toBe(false);
  await expect(keys.unseal(sealed)).rejects.toThrow('storage of secrets');
});

test('a program is given its input, and its failure is told', async () => {
  expect(await askProgram('cat', [], 'secret')).toEqual({ code: 0, output: 'secret' });
  expect(await askProgram('sh', ['-c', 'exit 44'], 'unread')).toEqual({ code: 44, output: '' });
  expect((await askProgram('/nowhere', [])).code).not.toBe(0);
});

test('where the system does not tell of sleep, the program hears of it at waking, and a late beat is none', async () => {
  const clock = createFakeClock();
  const told: string[] = [];
  const off = noticeSleep(
    async () => told.push('sleep'),
    () => told.push('wake'),
    clock,
  );
  await clock.pass(60_000);
  await clock.sleep(25_000);
  await clock.pass(60_000);
  expect(told).toEqual([]);
  await clock.sleep(3_600_000);
  expect(told).toEqual(['sleep', 'wake']);
  await clock.pass(60_000);
  clock.setBack(3_600_000);
  await clock.pass(60_000);
  expect(told).toHaveLength(2);
  off();
});
