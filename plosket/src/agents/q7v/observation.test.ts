/*
 * Tests the path from feed address to comment text with a fixed clock and a made-up fetch, so no
 * dashboard has to run. The builders give an observation that passes each check, and a test
 * overrides just the fields it is about.
 */
import { expect, test } from 'vitest';
import { checkQ7vFeedAddress, fetchQ7vObservation } from './feed.ts';
import { checkQ7vObservation, q7vObservationComment, q7vObservationId } from './observation.ts';

/**
 * This is 2026-01-01T00:00:00.000Z, the time expected in the comment below.
 */
const NOW = 1_767_225_600_000;
const CARD = { boardId: 'garden', cardId: 'beans' };
/**
 * The fields in more come last and so replace the defaults.
 */
const agent = (agentId: string, more: object = {}) => ({
  checkoutId: 'a'.repeat(64),
  checkoutName: 'garden',
  agentId,
  label: 'Robin',
  task: 'Sows the beans',
  state: 'done',
  active: false,
  branch: null,
  head: null,
  paths: [],
  updatedAt: 1,
  expiresAt: 2,
  ...more,
});
const observation = (more: object = {}) => ({
  format: 'q7v-plosket-observation',
  version: 1,
  ...CARD,
  observedAt: NOW,
  complete: false,
  lane: 'done',
  agents: [agent('1'), agent('2')],
  ...more,
});
const check = (value: unknown) => checkQ7vObservation(value, CARD, NOW);

test('an observation keeps its id until something changes but the time', () => {
  const known = check(observation());
  const idOf = (more: object) => q7vObservationId(check(observation(more)));
  // The same agent with its fields in reverse order.
  const turned = Object.fromEntries(Object.entries(agent('1')).reverse());
  // An earlier time, swapped agents and reversed fields together must leave the id alone.
  expect(idOf({ observedAt: NOW - 1, agents: [agent('2'), turned] })).toBe(q7vObservationId(known));
  expect(idOf({ agents: [agent('1', { paths: ['bed'] }), agent('2')] })).not.toBe(q7vObservationId(known));
  // The slice skips the first line, which holds the hash, and ends before the blank line and the
  // second agent.
  expect(q7vObservationComment(known).split('\n').slice(1, 7)).toEqual([
    'Observed 2026-01-01T00:00:00.000Z; partial observation.',
    'Execution lane: done. Reported progress is not acceptance.',
    'Robin (1) in garden: done; reported finished.',
    'Sows the beans',
    'Branch: detached; HEAD: unknown.',
    'Paths: none claimed.',
  ]);
  // The task alone has 4096 characters, the most that the check lets through, so the comment
  // passes 4000 and is cut. The notice must start right after the 3900 kept characters.
  const long = q7vObservationComment(check(observation({ agents: [agent('1', { task: 'x'.repeat(4096) })] })));
  expect(long.slice(3900)).toBe('\n[Shortened; full observation was available in Q7V activity.]');
});

// Each row spoils one thing and gives a part of the message it must cause. The time is 6000 ms
// ahead, where 5000 is the most.
test.each([
  ['Unsupported Q7V observation fields', { more: 1 }],
  ['The feed belongs to a different board/card', { cardId: 'peas' }],
  ['stale or its clock differs', { observedAt: NOW + 6000 }],
  ['Invalid Q7V observation bounds', { lane: 'gone' }],
  ['Invalid Q7V agent observation', { agents: [agent('1', { task: 'a\0' })] }],
  ['Duplicate Q7V agent identity', { agents: [agent('1'), agent('1')] }],
])('an observation is refused: %s', (message, more) => {
  expect(() => check(observation(more))).toThrow(message);
});

const FEED = `http://127.0.0.1:4000/plosket-observation/${'a'.repeat(64)}`;

test('only a feed on this computer is read, and only so much of it', async () => {
  // Each address differs from the good one in one place. An empty query or fragment leaves search
  // and hash empty, so only the comparison with the whole text refuses the last two.
  const others = [
    FEED.replace('127.0.0.1', 'localhost'),
    FEED.replace('http', 'https'),
    FEED.replace(':4000', ''),
    FEED.replace(/a+$/, 'A'.repeat(64)),
    `${FEED}?`,
    `${FEED}#x`,
  ];
  for (const other of others) expect(() => checkQ7vFeedAddress(other)).toThrow('Paste the read-only Plosket feed');
  // Response turns the string into a byte stream, so the reading loop runs as it does in the page.
  const read = (body: string, type = 'application/json; charset=utf-8') => {
    const fetch = async () => new Response(body, { headers: { 'Content-Type': type } });
    return fetchQ7vObservation(new URL(FEED), { ...CARD, fetch, nowMs: () => NOW }, new AbortController().signal);
  };
  const text = JSON.stringify(observation());
  expect(await read(text)).toEqual(observation());
  await expect(read(text, 'text/plain')).rejects.toThrow('Q7V feed unavailable');
  // Spaces after JSON do not harm parsing, so the size alone can refuse this body: 262,145 bytes
  // are one more than the limit.
  await expect(read(text.padEnd(262_145))).rejects.toThrow('exceeds 256 KiB');
});
