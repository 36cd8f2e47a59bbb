/*
 * Feeds made-up answers to fetchTurnServers through a fake load function and a fake clock. A good
 * answer must become a login with an end time; every bad one must become null and not an error,
 * since callers go on without a relay.
 */
import { expect, test } from 'vitest';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { fetchTurnServers } from './turn-credentials.ts';

const LOGIN = { urls: ['turn:a.example?transport=tcp', 'turns:a.example'], username: 'u', credential: 'p', ttl: 3600 };

const ask = (answer: () => Response | Promise<Response>, clock = createFakeClock()) =>
  fetchTurnServers(async () => answer(), clock);

test('a login is valid for as long as its server says, from the moment of the request', async () => {
  const clock = createFakeClock();
  // The address with plain TCP is filtered out and the TLS one stays. The end is 3600 s × 1000
  // after the clock's reading at the request.
  expect(await ask(() => Response.json(LOGIN), clock)).toEqual({
    urls: ['turns:a.example'],
    username: 'u',
    credential: 'p',
    endsAt: clock.steadyMs() + 3_600_000,
  });
});

const json = { 'Content-Type': 'application/json' };
/**
 * Each pull adds 4096 spaces and the stream never closes, so a reader that waits for the end would
 * hang.
 */
const endless = () =>
  new ReadableStream({ pull: (controller) => controller.enqueue(new TextEncoder().encode(' '.repeat(4096))) });

// The two times lie one second outside the accepted range of 3600 to 86400.
test.each<[string, () => Response | Promise<Response>]>([
  ['too short a time', () => Response.json({ ...LOGIN, ttl: 3599 })],
  ['too long a time', () => Response.json({ ...LOGIN, ttl: 86_401 })],
  ['a standby', () => Response.json({ ...LOGIN, standby: LOGIN })],
  ['only relays by TCP', () => Response.json({ ...LOGIN, urls: ['turn:a.example?transport=tcp'] })],
  ['a page', () => new Response(JSON.stringify(LOGIN), { headers: { 'Content-Type': 'text/html' } })],
  ['an error', () => Response.json(LOGIN, { status: 404 })],
  ['an answer without end', () => new Response(endless(), { headers: json })],
  ['no network', () => Promise.reject(new TypeError('Failed to fetch'))],
])('%s gives no login', async (_, answer) => expect(await ask(answer)).toBeNull());

test('the request ends after four seconds', async () => {
  const clock = createFakeClock();
  const asked = ask(() => new Promise(() => {}), clock);
  // The request must already be running here, because its time limit counts from its start.
  await clock.pass(4000);
  expect(await asked).toBeNull();
});
