import { expect, test } from 'vitest';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { createAddressCheck } from './nip05-check.ts';

const ANN = 'ab'.repeat(32);
const names = (value: unknown) => async () => Response.json({ names: value });

// Objects inherit 'constructor', so only a name of the document's own may count. The two malformed
// addresses come with a document that would confirm the key, so false must come from the address
// itself.
test.each<[string, string, typeof fetch, boolean]>([
  ['the domain names the key', 'ann@a.example', names({ ann: ANN }), true],
  ['the domain names another key', 'ann@a.example', names({ ann: 'cd'.repeat(32) }), false],
  ['a name that every object has', 'constructor@a.example', names({}), false],
  ['the domain is not there', 'ann@a.example', () => Promise.reject(new TypeError('Failed to fetch')), false],
  ['the domain has no such document', 'ann@a.example', async () => new Response('', { status: 404 }), false],
  ['an address that leads elsewhere', 'ann@a.example/x?', names({ ann: ANN }), false],
  ['no address at all', 'ann', names({ ann: ANN }), false],
])('%s', async (_, address, load, isTheirs) => {
  const check = createAddressCheck(load, createFakeClock());
  expect(await check(address, ANN, new AbortController().signal)).toBe(isTheirs);
});

test('the domain is asked without telling it more than the name, and not for ever', async () => {
  const clock = createFakeClock();
  const asked: unknown[] = [];
  const check = createAddressCheck((address, options) => {
    asked.push([address, options]);
    const signal = options?.signal;
    // Settles only when the request is aborted, like a domain that never answers.
    return new Promise((_, reject) => signal?.addEventListener('abort', () => reject(signal.reason)));
  }, clock);
  const answer = check('Ann.L@a.example', ANN, new AbortController().signal);
  // Exactly the patience of the check.
  await clock.pass(5_000);
  expect(await answer).toBe(false);
  expect(asked).toMatchObject([
    [
      'https://a.example/.well-known/nostr.json?name=Ann.L',
      { redirect: 'error', credentials: 'omit', referrerPolicy: 'no-referrer' },
    ],
  ]);
});
