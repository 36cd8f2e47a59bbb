import { beforeEach, expect, test, vi } from 'vitest';
import { A, B, C, createPeople } from '../join/people-fixture.ts';
import type { SavedBoard } from '../saved-list/board-list.ts';
import type { CreationPhase } from '../view.ts';
import { type Creation, type CreationStep, nextStep } from './creation.ts';
import { isRelayTooSmall, shareError, shareFailureText } from './share-failure.ts';

beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));

const YEAR_MS = 365 * 24 * 60 * 60 * 1000;
const NOW = 1_000_000;

/** A new board of which these events are signed, each with its date. */
const creation = (phase: CreationPhase, created: number, ...edit: readonly number[]) =>
  ({
    phase,
    savedBoard: { created } as SavedBoard,
    events: [created, created, ...edit].map((created_at, index) => ({ key: `${index}`, event: { created_at } })),
  }) as unknown as Creation;

test.each<[CreationStep, Creation, isListed: boolean]>([
  ['save', creation('stash-pending', NOW + 300), false],
  ['date', creation('stash-pending', NOW + 301), false],
  ['wait', creation('stash-pending', NOW + 301), true],
  ['wait', creation('relay-pending', NOW + 301), true],
  ['sign', creation('relay-pending', NOW), true],
  ['sign', creation('relay-pending', NOW, NOW + 301), true],
  ['send', creation('seed-pending', NOW, NOW), true],
  ['none', creation('ready', NOW + 301), true],
])('what a new board needs next: %s', (step, board, isListed) => {
  expect(nextStep(board, { now: NOW, isListed })).toBe(step);
});

test('a board that was made while the clock was a year ahead is shared once it has been put right', async () => {
  const { addPerson, until } = createPeople();
  const ann = await addPerson(undefined, { aheadMs: YEAR_MS });
  const boardId = await ann.make({ name: 'Tea' });
  ann.setClock(0);
  const draft = await ann.open(boardId);
  await draft.dispatch({ type: 'setName', name: 'Coffee' });
  const link = await ann.share(draft);
  await draft.close();
  await ann.serve(boardId);
  const ben = await addPerson();
  await ben.join(link);
  const atBens = await ben.serve(boardId);
  await until(() => atBens.session.snapshot().name === 'Coffee' && atBens.cards().length === 3);
});

/** The relays that say that they take small messages only. */
const smallAt = (...relays: readonly string[]) =>
  (async (url: unknown) =>
    relays.some((relay) => String(url).startsWith(relay.replace('ws', 'http')))
      ? Response.json({ limitation: { max_message_length: 1000 } })
      : new Response(null, { status: 404 })) as typeof fetch;

test('a relay that takes small messages only has no part in a new board', async () => {
  const { addPerson } = createPeople();
  const ann = await addPerson();
  const boardId = await ann.make();
  const draft = await ann.open(boardId);
  await ann.share(draft, { fetch: smallAt(A) });
  const [saved] = ann.savedBoards();
  const relays = await ann.rows(boardId, (rows) => rows.all('relays'));
  expect([saved?.relays, relays.map(({ relay }) => relay)]).toEqual([[B], [B]]);
});

test('a new board whose relays take small messages only is shared over another one', async () => {
  const { addPerson, addRelay } = createPeople();
  const ann = await addPerson();
  const boardId = await ann.make();
  const draft = await ann.open(boardId);
  const refusal = await ann.share(draft, { fetch: smallAt(A, B) }).catch((error) => error);
  expect(shareFailureText(refusal, { phase: 'stash-pending', isOnline: true })).toContain('only takes small messages');
  expect(isRelayTooSmall(refusal)).toBe(true);

  addRelay(C);
  const link = await ann.share(draft, { fetch: smallAt(A, B), chosenRelay: C });
  const relays = await ann.rows(boardId, (rows) => rows.all('relays'));
  expect([ann.savedBoards()[0]?.relays, relays.map(({ relay }) => relay)]).toEqual([[C], [C]]);
  await draft.close();
  await ann.serve(boardId);
  const ben = await addPerson();
  expect(await ben.join(link)).toEqual({ boardId, status: 'joined' });
});

test('sharing goes on after the program was killed at any step, and the board exists once', async () => {
  for (let steps = 1; ; steps++) {
    const { addPerson, clock } = createPeople();
    const ann = await addPerson();
    const boardId = await ann.make();
    let session = await ann.open(boardId);
    let left = steps;
    const dying = {
      ...session,
      turn: ((stores, step, how) => {
        left -= 1;
        if (left === 0) ann.kill();
        return session.turn(stores, step, how);
      }) as typeof session.turn,
    };
    const first = await ann.share(dying);
    await session.close();
    session = await ann.open(boardId);
    await clock.pass(60_000);
    const link = await ann.share(session);
    expect(ann.savedBoards()).toHaveLength(1);
    const ben = await addPerson();
    expect(await ben.join(link)).toEqual({ boardId, status: 'joined' });
    expect(ann.asked).toHaveLength(1);
    if (first !== undefined) break;
  }
});

test.each<[string, unknown, CreationPhase, boolean]>([
  ['You’re offline.', shareError('relay'), 'ready', false],
  ['Your sign-in changed or expired.', new Error('Signer unavailable'), 'stash-pending', true],
  ['Your sign-in changed or expired.', new Error('Your signer is away.'), 'stash-pending', true],
  ['Your signer didn’t answer.', new Error('nip46-nip44_encrypt-timeout'), 'stash-pending', true],
  ['No relay took the board yet.', shareError('relay'), 'relay-pending', true],
  ['The board’s first contents haven’t reached a relay yet.', shareError('seed'), 'seed-pending', true],
  ['Your board list couldn’t be saved.', new Error('stash'), 'stash-pending', true],
  ['The board couldn’t be shared yet.', new Error('invite'), 'relay-pending', true],
])('%s', (text, failure, phase, isOnline) => {
  expect(shareFailureText(failure, { phase, isOnline })).toContain(text);
});
