import { expect, test } from 'vitest';
import { type ChatMessage, CORRECTED_LATER } from '../../../../lib/chat/message.ts';
import { ANN, MAX, said } from './log-fixture.ts';
import { messageRows } from './log-model.ts';
import { labelPeople } from './person-label.ts';

/** Local noon. */
const NOON = new Date(2026, 2, 10, 12).getTime() / 1000;
const MIDNIGHT = NOON + 12 * 3600;

const rows = (messages: readonly ChatMessage[]) =>
  messageRows(messages, { participant: MAX, people: [], label: labelPeople([]), nowMs: NOON * 1000 });

const first = said(ANN, 'one', NOON);
const GROUPS: readonly (readonly [string, ChatMessage, ChatMessage, boolean])[] = [
  ['299 s later', first, said(ANN, 'two', NOON + 299), true],
  ['300 s later', first, said(ANN, 'two', NOON + 300), false],
  ['across midnight', said(ANN, 'one', MIDNIGHT - 5), said(ANN, 'two', MIDNIGHT + 5), false],
  ['somebody else', first, said(MAX, 'two', NOON + 1), false],
  ['under a new name', first, said(ANN, 'two', NOON + 1, { name: 'Anna' }), false],
  ['a reply', first, said(ANN, 'two', NOON + 1, { reply: { messageId: first.id, participant: ANN } }), false],
];

test.each(GROUPS)('a second message, %s, stands under the same name or not', (_, one, two, together) => {
  expect(rows([one, two]).map(({ continuation }) => continuation)).toEqual([false, together]);
});

test('corrected and retracted messages keep their place, and a retracted one ends its group', () => {
  const wrong = said(ANN, 'see yuo', NOON);
  const regretted = said(ANN, 'oops', NOON + 1);
  const after = said(ANN, 'bye', NOON + 2);
  const shown = rows([
    wrong,
    regretted,
    after,
    // for newcomers who cannot read the correction
    said(ANN, CORRECTED_LATER, NOON + 1, { replaces: wrong.id }),
    said(ANN, 'see you', NOON + 3, { replaces: wrong.id }),
    said(ANN, 'Retracted a message', NOON + 4, { retracts: regretted.id }),
  ]);
  expect(shown.map(({ text, edits, retracted, continuation }) => [text, edits, retracted, continuation])).toEqual([
    ['see you', 1, false, false],
    ['oops', 0, true, false],
    ['bye', 0, false, false],
  ]);
});

test('a photo that was exchanged after a change of the room’s key counts as one correction', () => {
  const photo = (name: string) => ({ url: `https://files.example/${name}`, sha256: name, key: '' });
  const first = said(ANN, 'Our boat', NOON, { attachments: [photo('a')] });
  const [row] = rows([
    first,
    // for newcomers, under the earlier key
    said(ANN, 'Our boat', NOON + 1, { replaces: first.id }),
    said(ANN, 'Our boat', NOON + 9, { replaces: first.id, attachments: [photo('b')] }),
  ]);
  expect([row?.edits, row?.attachments.map(({ sha256 }) => sha256)]).toEqual([1, ['b']]);
});

test('a correction whose first version is out of reach shows how people reacted to that one', () => {
  const reaction = { messageId: 'first', participant: ANN, emoji: '🎉', active: true, revision: 1 };
  const shown = rows([said(ANN, 'see you', NOON, { replaces: 'first' }), said(MAX, 'Reacted', NOON + 1, { reaction })]);
  expect(shown.map(({ reactions }) => reactions.map(({ emoji }) => emoji))).toEqual([['🎉']]);
});

test('two people with one name are told apart by their keys', () => {
  const people = [
    { participant: ANN, name: 'Ann' },
    { participant: MAX, name: 'ann' },
    { participant: 'b0'.repeat(32), name: null },
  ];
  const label = labelPeople(people);
  const [ann, max, nobody] = people.map(({ participant }) => label(participant));
  expect(ann).toMatch(/^Ann \(npub1.+\)$/);
  expect(max).toMatch(/^ann \(npub1.+\)$/);
  expect(nobody).toMatch(/^npub1/);
  expect(new Set([ann?.toLowerCase(), max]).size).toBe(2);
});

test('an agent is marked, with the person for whom it speaks, and so is whose speech it wrote down', () => {
  const owner = { agent: ANN, principal: MAX, issuedAt: 1, sig: '', label: 'Robin' };
  const label = labelPeople([{ participant: MAX, name: 'Max' }]);
  const people = [{ participant: ANN, name: 'Robin', agent: true }];
  const messages = [
    said(ANN, 'Done', NOON, { owner }),
    said(ANN, 'Done', NOON + 1, { ownerClaim: owner }),
    said(ANN, 'Hello', NOON + 2, { kind: 'transcript', speaker: MAX }),
    said(ANN, 'Bye', NOON + 3, { kind: 'transcript' }),
  ];
  const shown = messageRows(messages, { participant: 'me', people, label, nowMs: NOON * 1000 });
  expect(shown.map((row) => [row.isAgent, row.worksFor?.text, row.speaker, row.continuation])).toEqual([
    [true, 'works for Max', null, false],
    [true, 'historically claimed by Max', null, false],
    [true, undefined, 'Max', false],
    [true, undefined, 'somebody', false],
  ]);
  expect(shown[0]?.worksFor?.title).toBe('The person it works for calls it Robin, and signed to say so.');
});

test('a member who signed in later sees their words as a guest as their own, and can change only those from after it', () => {
  const guest = '9e'.repeat(32);
  const people = [MAX, guest, ANN].map((participant) => ({ participant, name: participant === ANN ? 'Ann' : 'Max' }));
  const asGuest = said(guest, 'Hello', NOON);
  const about = { messageId: asGuest.id, participant: guest };
  const messages = [
    asGuest,
    said(ANN, 'Hi', NOON + 1, { reply: about }),
    said(ANN, 'You there', NOON + 2, { mentions: [guest] }),
    said(MAX, 'Signed in', NOON + 3),
    said(guest, 'Reacted', NOON + 4, { reaction: { ...about, emoji: '🎉', active: true, revision: 1 } }),
  ];
  const reader = { participant: MAX, guest };
  const label = labelPeople(people, reader);
  const shown = messageRows(messages, { ...reader, people, label, nowMs: NOON * 1000 });
  expect(shown.map(({ name, mine, canChange }) => [name, mine, canChange])).toEqual([
    ['Max', true, false],
    ['Ann', false, false],
    ['Ann', false, false],
    ['Max', true, true],
  ]);
  expect([shown[1]?.quote?.author, shown[2]?.ownNames?.[0]]).toEqual(['You', 'Max']);
  // nobody takes it back under another key
  expect(shown[0]?.reactions).toMatchObject([{ mine: false, people: [{ name: 'Max (you)' }] }]);
});
