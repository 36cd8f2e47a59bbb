import { expect, test } from 'vitest';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { checkRelayAdmission, RelaySizeAdmissionError } from './admission.ts';

const [A, B] = ['wss://a.example/', 'wss://b.example/board/'] as const;
const says = (limitation: unknown) => new Response(JSON.stringify({ limitation }));

test.each<[string, (() => Response | Promise<Response>) | null, isRefused: boolean]>([
  ['takes small messages only', () => says({ max_message_length: 65_535, max_content_length: 65_536 }), true],
  ['takes short texts only', () => says({ max_content_length: 8196 }), true],
  ['takes as much as boards send', () => says({ max_message_length: 65_536 }), false],
  ['says nothing that can be read', () => says({ max_message_length: '10' }), false],
  ['has no description', () => new Response('{', { status: 404 }), false],
  ['sends no end of one', () => new Response(' '.repeat(65_537) + JSON.stringify({ limitation: {} })), false],
  ['never answers', null, false],
])('a relay that %s', async (_what, answer, isRefused) => {
  const clock = createFakeClock();
  const asked: string[] = [];
  const fetch = (async (url: string) => {
    asked.push(url);
    if (url.startsWith('https://a.')) return says({ max_message_length: 1_000_000 });
    return answer ? answer() : new Promise(() => {});
  }) as unknown as typeof globalThis.fetch;
  const checked = checkRelayAdmission([A, B], { fetch, clock }).catch((error) => error);
  await clock.pass(5_000);
  const error = await checked;
  expect(asked).toEqual(['https://a.example/', 'https://b.example/board/']);
  if (isRefused) expect(error).toEqual(new RelaySizeAdmissionError([B]));
  else expect(error).toBeUndefined();
  if (isRefused) expect(error.relays).toEqual([B]);
});
