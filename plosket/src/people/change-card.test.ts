import { expect, test } from 'vitest';
import type { KeyProgress } from '../../../lib/board/keeper/progress.ts';
import { type ChangeCard, type ChangeFacts, keeperChangeCard } from './change-card.ts';

const [A, B] = ['wss://a.example/', 'wss://b.example/'] as const;

const removal = { kind: 'remove', people: ['ben'] } as const;

const NOBODY = { notCarried: [], pendingFuture: [], pendingWork: [], quarantined: [], rateDropped: [] };

const progress = (changes: Partial<KeyProgress>): KeyProgress => ({
  change: removal,
  stage: 'sent',
  relays: [A, B],
  refusing: [],
  addedOnly: [],
  reached: 0,
  retired: 0,
  silent: [],
  isWaiting: false,
  isOld: false,
  isMoving: false,
  moves: 0,
  ...changes,
});

const cardFor = (changes: Partial<ChangeFacts>): ChangeCard | null =>
  keeperChangeCard({
    board: 'Garden',
    begun: null,
    progress: null,
    block: null,
    wayOut: { why: null },
    list: 'saved',
    needsServer: false,
    isOnline: true,
    nameOf: (person) => person.charAt(0).toUpperCase() + person.slice(1),
    ...changes,
  });

const at = (stage: KeyProgress['stage'], changes: Partial<KeyProgress> = {}) => ({
  progress: progress({ stage, ...changes }),
});

test.each<[Partial<ChangeFacts>, id: string, steps: string, actions: string, words: string]>([
  [{ begun: { change: removal } }, 'preparing', 'Now, Next, Next', 'cancel', 'every relay Garden uses'],
  [
    { begun: { change: removal, reviewed: { ...NOBODY, notCarried: ['eve'] } } },
    'review',
    'Done, Next, Next',
    'send cancel',
    'Eve isn’t carried over',
  ],
  [{ begun: { change: removal, refusal: 'clock' } }, 'refused', '', 'retry close', 'clock looks wrong'],
  [at('preparing-again'), 'again', 'Now, Next, Next', 'cancel', 'the board changed'],
  [at('prepared'), 'unsent', 'Done, Next, Next', 'try-now cancel', 'Not sent yet. Ben is still in.'],
  [at('prepared', { isMoving: true }), 'moving', 'Done, Next, Next', 'cancel', 'relays are changing'],
  [{ ...at('prepared'), isOnline: false }, 'sending', 'Done, Now, Next', 'cancel', 'Nothing has been sent yet.'],
  [at('sent'), 'sent', 'Done, Now, Next', 'try-now', 'Ben is still in. Plosket keeps trying.'],
  [{ ...at('sent'), isOnline: false }, 'sent-offline', 'Done, Now, Next', '', 'when you’re back'],
  [at('sent', { isWaiting: true }), 'waiting', 'Done, Now, Next', 'try-now', 'Waiting for every relay'],
  [
    { ...at('sent', { refusing: [B] }), wayOut: { why: 'some-refusing' } },
    'some-refuse',
    'Done, Now, Next',
    'try-now change-relays',
    'b.example keeps refusing the new key.',
  ],
  [
    { ...at('sent', { refusing: [A, B] }), wayOut: { why: 'all-refusing' } },
    'all-refuse',
    'Done, On hold, Next',
    'change-relays',
    'Every relay Garden uses refuses',
  ],
  [at('sent', { isOld: true }), 'old', 'Done, On hold, Next', '', 'within six days'],
  [at('switching'), 'switching', 'Done, Done, Now', '', 'Switching Garden to the new key.'],
  [at('beaten'), 'beaten', 'Done, On hold, Next', '', 'changed it first'],
  [at('beaten-later'), 'beaten-later', 'Done, Done, On hold', '', 'changed it first'],
  [at('adopted', { reached: 1 }), 'finishing', 'Done, Done, Done', 'try-now', 'on 1 of 2 relays'],
  [{ ...at('sent'), block: 'stale-chain' }, 'stale-chain', 'Done, On hold, Next', '', 'never be used'],
  [{ ...at('sent'), block: 'deep-loss' }, 'deep-loss', 'Done, On hold, Next', '', 'an earlier key'],
  [{ ...at('preparing', { relays: [] }), block: 'checking' }, 'checking', 'On hold, Next, Next', '', 'checks this'],
])('%o', (facts, id, steps, actions, words) => {
  const card = cardFor(facts);
  const { lines = [], items = [] } = card ?? {};
  expect({
    id: card?.id,
    steps: card?.steps.map(({ state }) => state).join(', '),
    actions: [...(card?.actions ?? []), ...items.flatMap(({ action }) => action ?? [])].join(' '),
  }).toEqual({ id, steps, actions });
  expect([...lines, ...items.map(({ text }) => text)].join(' ')).toContain(words);
});

test('the keeper also reads of those who stay without all that they have sent', () => {
  const reviewed = { ...NOBODY, pendingWork: ['eve'], quarantined: ['dan'], rateDropped: ['carl'] };
  const texts = cardFor({ begun: { change: removal, reviewed } })?.items.map(({ text }) => text);
  expect(texts).toEqual([
    expect.stringMatching(/^Eve: One of their devices still had updates waiting/),
    'Dan’s changes are being refused: too many at once, or damaged. They stay in.',
    'Some of Carl’s changes were dropped for arriving too fast. They stay in.',
  ]);
});

test('the keeper is told nothing once every relay has the new key, unless their own list lacks it', () => {
  const done = at('adopted', { reached: 2, retired: 2 });
  expect(cardFor(done)).toBeNull();
  expect(cardFor({ ...done, list: 'unsaved' })?.items).toContainEqual(
    expect.objectContaining({ action: 'update-list' }),
  );
  expect(cardFor({ ...done, needsServer: true })?.items).toContainEqual(
    expect.objectContaining({ action: 'add-server' }),
  );
});

test('a change that is refused while another one goes on is told with that one', () => {
  const card = cardFor({ ...at('sent'), begun: { change: { kind: 'replace-link' }, refusal: 'rekey-in-flight' } });
  expect(card).toMatchObject({ id: 'sent', heading: 'Removing Ben', actions: ['try-now', 'close'] });
  expect(card?.lines[0]).toContain('Another change to this board is still going.');
});
