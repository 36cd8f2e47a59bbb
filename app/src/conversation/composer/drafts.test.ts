import { expect, test } from 'vitest';
import type { ChatMessage } from '../../../../lib/chat/message.ts';
import { EMPTY_TRAY, withAttachments } from '../../files/attach/file-tray.ts';
import { roomDeviceKey } from '../../records/device-records.ts';
import { personInMemory } from '../../records/records-fixture.ts';
import { createComposerDrafts } from './composer-drafts.ts';
import { createDraftStore, type DraftReply } from './draft-store.ts';

const [ROOM, ANN, ADA] = ['a', 'b', 'c'].map((digit) => digit.repeat(64)) as [string, string, string];
const place = { roomId: ROOM, account: ANN, deviceSk: new Uint8Array(32).fill(7) };
const message = { id: 'm1', participant: ADA, text: 'Who brings the tea?' } as ChatMessage;
const reply = { kind: 'reply', message, shown: message, author: 'Ada' } as const;
const edit = { ...reply, kind: 'edit' } as const;

/** One start of the program. */
function start(store: ReturnType<typeof personInMemory>, more = {}, retained = () => true) {
  const drafts = createComposerDrafts();
  drafts.keepIn('here', createDraftStore(store, { ...place, ...more }, retained));
  return drafts;
}

test('a text and the message that it answers are there at the next start, and lie sealed on the disk', () => {
  const store = personInMemory();
  const drafts = start(store);
  drafts.change('here', { text: 'Me, with biscuits', subject: reply });
  expect(drafts.mayBeLost).toBe(false);
  expect(start(store).of('here')).toMatchObject({
    text: 'Me, with biscuits',
    subject: {
      kind: 'reply',
      author: 'Ada',
      message: { id: 'm1', participant: ADA },
      shown: { text: 'Original message' },
    },
  });
  expect(
    store
      .keys()
      .map((key) => store.get(key))
      .join(),
  ).not.toMatch(/biscuits|Original message/);

  for (const other of [{ account: ADA }, { channel: 'plans' }, { deviceSk: new Uint8Array(32).fill(8) }]) {
    expect(start(store, other).of('here').text).toBe('');
  }
  drafts.change('here', { text: '', subject: null });
  expect(store.keys()).toEqual([]);
});

test('half-written words wait for a person who comes back after a year, while others use the computer', () => {
  const store = personInMemory();
  const year = 365 * 86_400;
  const open = (now: number) => start(store, { deviceSk: roomDeviceKey(store, ROOM, now) });
  open(0).change('here', { text: 'See you at Christmas' });
  for (let now = 0; now < year; now += year / 12) roomDeviceKey(store, ADA, now);
  expect(open(year).of('here').text).toBe('See you at Christmas');
});

test('a correction is not kept, but what was being written before it is, and whom that calls', () => {
  const store = personInMemory();
  const drafts = start(store);
  const picked = new Map([['ada', ADA]]);
  drafts.change('here', { text: 'Ask @Ada', picked });
  expect(start(store).of('here')).toMatchObject({ text: 'Ask @Ada', picked });
  drafts.turnTo('here', edit);
  expect(drafts.mayBeLost).toBe(false);
  drafts.change('here', { text: 'Who brings the coffee, @Ada?', picked: new Map([['ada', ANN]]) });
  expect(drafts.mayBeLost).toBe(true);
  expect(start(store).of('here')).toMatchObject({ text: 'Ask @Ada', picked, subject: null });
});

test('an answer whose author was not written down is an answer all the same', () => {
  const store = personInMemory();
  const kept = createDraftStore(store, place);
  kept.restore();
  const picked = new Map([
    ['ada', ADA],
    ['nobody', 'no key'],
  ]);
  kept.save({ text: 'Me', picked, reply: { id: 'm1', participant: ADA } as DraftReply });
  const { subject, ...draft } = start(store).of('here');
  expect(subject).toMatchObject({ kind: 'reply', author: 'Somebody', message: { id: 'm1' } });
  expect(draft).toMatchObject({ text: 'Me', picked: new Map([['ada', ADA]]) });
});

test('what another window wrote meanwhile stays, and the person hears that this draft may be lost', () => {
  const store = personInMemory();
  const [one, other] = [start(store), start(store)];
  other.change('here', { text: 'from the other window' });
  one.change('here', { text: 'from this one' });
  expect([one.mayBeLost, other.mayBeLost]).toEqual([true, false]);
  expect(start(store).of('here').text).toBe('from the other window');

  // an empty box takes up what is there now
  one.change('here', { text: '' });
  one.keepIn('here', createDraftStore(store, place));
  expect(one.of('here').text).toBe('from the other window');
});

test('a draft that was sent in another window makes room for the next one', () => {
  const store = personInMemory();
  start(store).change('here', { text: 'Hello' });
  const [one, other] = [start(store), start(store)];
  one.change('here', { text: '' });
  other.change('here', { text: 'How are you?' });
  expect(other.mayBeLost).toBe(false);
  expect(start(store).of('here').text).toBe('How are you?');
});

test('files, stickers, texts beyond measure and rooms that are not kept end with the page', () => {
  const store = personInMemory();
  const file = { url: 'https://files.example/1', sha256: ADA, key: ADA };
  const drafts = start(store);
  drafts.change('here', { files: withAttachments(EMPTY_TRAY, [file]) });
  expect(drafts.mayBeLost).toBe(true);
  const artwork = [{ pack: 'p', id: 'laugh', kind: 'sticker', sha256: ADA, label: 'Laugh' }] as const;
  drafts.change('here', { files: EMPTY_TRAY, artwork });
  expect(drafts.mayBeLost).toBe(true);
  drafts.change('here', { artwork: [], text: 'x'.repeat(131_072) });
  expect(drafts.mayBeLost).toBe(true);

  const fleeting = start(store, {}, () => false);
  fleeting.change('here', { text: 'gone tomorrow' });
  expect(fleeting.mayBeLost).toBe(true);
  expect(store.keys()).toEqual([]);
});

test('what is being written in a room ends when its person forgets the room', () => {
  const store = personInMemory();
  const drafts = start(store, {}, () => false);
  drafts.keepIn(ROOM, createDraftStore(store, place));
  for (const conversation of [ROOM, `${ROOM} plans`]) drafts.change(conversation, { text: 'Me' });
  drafts.change('here', { text: 'Me, too' });
  drafts.forgetRoom(ROOM);
  expect([ROOM, `${ROOM} plans`, 'here'].map((conversation) => drafts.of(conversation).text)).toEqual([
    '',
    '',
    'Me, too',
  ]);
  drafts.change('here', { text: '' });
  expect(drafts.mayBeLost).toBe(false);
});

test('people who take turns at a computer find their own words, and a guest who signs in goes on with theirs', () => {
  const drafts = createComposerDrafts();
  const turns = [
    [ANN, '', 'from Ann'],
    [null, '', ''],
    [ANN, 'from Ann', 'from Ann'],
    [null, '', 'from a guest'],
    [ADA, 'from a guest', 'from Ada'],
    [null, '', ''],
    [ANN, 'from Ann', ''],
    [ADA, 'from Ada', ''],
  ] as const;
  for (const [writer, left, text] of turns) {
    drafts.writeAs(writer, true);
    expect(drafts.of('here').text).toBe(left);
    drafts.change('here', { text });
  }
  drafts.writeAs(null, false);
  drafts.change('here', { text: 'from a guest' });
  drafts.writeAs('d'.repeat(64), false);
  expect(drafts.of('here').text).toBe('');
});
