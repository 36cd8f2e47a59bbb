import { expect, test, vi } from 'vitest';
import type { ArtworkRef } from '../../../../lib/chat/attachments.ts';
import { buildConversation } from '../../../../lib/chat/conversation-view.ts';
import { messageKey, refOf } from '../../../../lib/chat/message.ts';
import { reactionIndex } from '../../../../lib/chat/reactions.ts';
import type { NostrEvent } from '../../../../lib/nostr/event.ts';
import { generateDeviceKeys, localIdentity } from '../../../../lib/room/credentials/local-identity.ts';
import { deriveRoom } from '../../../../lib/room/room-keys.ts';
import { createRoomSession } from '../../../../lib/session/room-session.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { createMemoryRelay } from '../../../../testing/memory-relay.ts';
import { EMPTY_TRAY, type FileTray, withAttachments } from '../../files/attach/file-tray.ts';
import type { Status } from '../../shell/status-line.ts';
import { conversationIn } from '../conversation-fixture.ts';
import { createOutbox } from '../outbox/outbox.ts';
import { createStorage, waitingFiles } from '../outbox/outbox-fixture.ts';
import { createSavedMessages } from '../outbox/saved-messages.ts';
import { createEditPending } from './edit-pending.ts';
import { createMessageActions } from './message-actions.ts';
import type { DraftSubject } from './message-draft.ts';
import { createMessageQueue } from './queue-message.ts';
import { messageRenewer } from './renew-message.ts';
import { restoreOutbox } from './restore-outbox.ts';
import { readSendDelay, saveSendDelay } from './send-delay.ts';
import { createSendFlow } from './send-message.ts';

const SECRET = new Uint8Array(32).fill(7);
const { roomId } = deriveRoom(SECRET);
const HOUR = 3_600_000;

/** What stays when the program is closed: the person, their device, and the relay. */
function createWorld() {
  const identity = localIdentity(generateDeviceKeys().secretKey);
  return {
    ...createStorage(),
    clock: createFakeClock(),
    relay: createMemoryRelay(),
    person: { pubkey: identity.pubkey, signEvent: vi.fn(identity.signEvent) },
    deviceSk: generateDeviceKeys().secretKey,
  };
}

/** The program from its start until `close`, with the room open. */
async function start(world: ReturnType<typeof createWorld>) {
  const { clock, store, lock, relay, person, deviceSk } = world;
  const statuses: Status[] = [];
  const say = (status: Status) => void statuses.push(status);

  const network = { connected: true };
  const session = createRoomSession({
    room: { secret: SECRET.slice() },
    device: { transport: relay.connect(), clock, deviceSk, random: Math.random },
    person: { identity: person, name: 'Ann' },
  });
  await session.join();
  const conversation = conversationIn(session);
  const outbox = createOutbox({
    clock,
    saved: createSavedMessages(store, lock, roomId),
    connected: () => network.connected,
    onAcknowledged() {},
    onStorageHold() {},
  });
  const draft = {
    text: '',
    subject: null as DraftSubject | null,
    files: EMPTY_TRAY,
    artwork: [] as readonly ArtworkRef[],
    picked: new Map<string, string>(),
    keepFiles(files: FileTray) {
      draft.files = files;
    },
    keepArtwork(artwork: readonly ArtworkRef[]) {
      draft.artwork = artwork;
    },
    write(text: string) {
      draft.text = text;
    },
    turnTo(subject: DraftSubject | null) {
      draft.subject = subject;
      draft.text = subject?.kind === 'edit' ? subject.shown.text : '';
    },
  };
  const renew = messageRenewer({ conversation, say });
  const waiting = waitingFiles(roomId, store);
  const queueMessage = createMessageQueue({ conversation, outbox, renew, waiting });
  const files = { addText: () => false, finish: async () => true };
  const writing = { conversation, draft, queueMessage, say };
  const submit = createSendFlow({ ...writing, files, sendDelay: () => readSendDelay(world.settings) });
  const confirm = vi.fn(async () => true);
  const edit = createEditPending({ conversation, draft, outbox, waiting, confirm, say });
  const actions = createMessageActions({ ...writing, confirm });
  await restoreOutbox(outbox.restore(), { outbox, say, waiting, conversation: () => ({ conversation, renew }) });

  return {
    conversation,
    session,
    outbox,
    network,
    draft,
    files,
    submit,
    edit,
    actions,
    confirm,
    statuses,
    texts: () => session.chat.messages().map(({ text }) => text),
    async write(text: string) {
      draft.write(text);
      await submit();
    },
    async close() {
      outbox.close();
      await conversation.life.close();
      await session.leave();
    },
  };
}

const chatEvents = ({ relay }: ReturnType<typeof createWorld>) => relay.events.filter(({ kind }) => kind === 1460);

test('a chosen model turns a message to its agent, and only where agents offer any is “^” more than a character', async () => {
  const world = createWorld();
  const { conversation, draft, write, texts, statuses } = await start(world);
  await write('^ agreed');
  await world.clock.pass(1000);
  const deep = { id: 'deep', label: 'Deep', agent: 'Robin', participant: 'robin' };
  Object.assign(conversation, { models: { shortcuts: [deep], names: ['Robin'] } });
  await write('^deep sow beans');
  await world.clock.pass(0);
  expect(texts()).toEqual(['^ agreed', '@Robin ^deep sow beans']);
  await write('^swift sow beans');
  expect(statuses.at(-1)).toMatchObject({ text: expect.stringContaining('^swift is not available here.') });
  expect([draft.text, texts().length]).toEqual(['^swift sow beans', 2]);
});

test('Two quick presses of Send give one message, and what was typed meanwhile stays', async () => {
  const world = createWorld();
  const { draft, submit, write, texts } = await start(world);
  draft.write('  Hello, room\n');
  const presses = [submit(), submit()];
  draft.write(`${draft.text}And`);
  await Promise.all(presses);
  await world.clock.pass(0);
  expect(texts()).toEqual(['Hello, room']);
  expect(chatEvents(world)).toHaveLength(1);
  expect(draft.text).toBe('And');

  await write(' \n ');
  expect(chatEvents(world)).toHaveLength(1);
});

test('A message that was written offline arrives once, also when the program was closed in between', async () => {
  const world = createWorld();
  const before = await start(world);
  before.network.connected = false;
  await before.write('one');
  await before.close();
  expect(chatEvents(world)).toHaveLength(0);

  // the relay takes it, but its answer is lost
  world.relay.refuse = () => ({ error: new Error('no relay could be reached in time'), kept: true });
  const second = await start(world);
  await world.clock.pass(0);
  expect(second.outbox.messages()).toMatchObject([{ text: 'one', state: 'unknown' }]);
  await second.close();

  world.relay.refuse = () => null;
  const third = await start(world);
  await world.clock.pass(1_000);
  expect(third.texts()).toEqual(['one']);
  expect(chatEvents(world)).toHaveLength(1);
  expect(third.outbox.pending).toBe(0);
  expect(world.kept.has(`quendle.pending.${roomId}`)).toBe(false);
});

test('Messages that wait since before a restart count among those of the same minute', async () => {
  const world = createWorld();
  const before = await start(world);
  before.network.connected = false;
  for (let count = 1; count <= 30; count++) await before.write(`${count}`);
  await before.close();

  const { write, draft, statuses } = await start(world);
  await write('One too many');
  expect([draft.text, statuses.at(-1)?.text]).toEqual([
    'One too many',
    'You have sent 30 messages within a minute. Wait a moment, then send again.',
  ]);
});

test('Undo puts the text back into the box while the send delay runs', async () => {
  const world = createWorld();
  world.settings.set('quendle.send-delay', '10');
  const { write, edit, draft, outbox, confirm, statuses } = await start(world);
  await write('Not quite right');

  const [message] = outbox.messages();
  await world.clock.pass(9_000);
  expect(chatEvents(world)).toHaveLength(0);

  draft.write('something else');
  await edit(message?.id ?? '');
  expect(confirm).toHaveBeenCalledOnce();
  expect(draft.text).toBe('Not quite right');
  await world.clock.sleep(HOUR);
  expect(chatEvents(world)).toHaveLength(0);

  world.settings.set('quendle.send-delay', '7');
  await write('Right');
  await world.clock.pass(0);
  expect(chatEvents(world)).toHaveLength(1);
  await edit(message?.id ?? '');
  expect(draft.text).toBe('');
  expect(statuses.at(-1)?.text).toBe('That message is already on its way, so it can no longer be edited here.');
});

test('When the signer sleeps, the message waits for it, unless the person has changed the text', async () => {
  const world = createWorld();
  const { submit, draft, texts, statuses } = await start(world);
  const sign = world.person.signEvent.getMockImplementation();
  let wake = () => {};

  for (const [text, changed, last] of [
    ['Hello', 'Hello', ''],
    ['Hello again', 'No, wait', 'Your signer answered. Press Send to send your message.'],
  ] as const) {
    const awake = new Promise<void>((resolve) => {
      wake = resolve;
    });
    world.person.signEvent.mockImplementation(async (event) => {
      await awake;
      return sign?.(event) as never;
    });
    await world.clock.sleep(13 * HOUR);
    draft.write(text);
    const sent = submit();
    await world.clock.pass(4_000);
    expect(statuses.at(-1)).toMatchObject({ kind: 'progress', text: /^Your signer did not answer/ });
    draft.write(changed);
    wake();
    await sent;
    await world.clock.pass(0);
    expect(statuses.at(-1)).toMatchObject({ kind: 'done', text: last });
  }
  expect(texts()).toEqual(['Hello']);
  expect(draft.text).toBe('No, wait');
});

test('A message goes with its files, also after a restart, and comes back with them', async () => {
  const world = createWorld();
  const sha256 = 'ab'.repeat(32);
  const file = { url: `https://files.example/${sha256}`, sha256, key: 'cd'.repeat(32), name: 'cat.png' };
  const before = await start(world);
  before.network.connected = false;
  before.draft.keepFiles(withAttachments(EMPTY_TRAY, [file]));
  await before.write('');
  const [message] = before.outbox.messages();
  expect(message).toMatchObject({ text: 'Shared a file: cat.png', files: ['cat.png'] });
  expect(before.draft.files).toBe(EMPTY_TRAY);

  await before.edit(message?.id ?? '');
  expect(before.draft).toMatchObject({ text: '', files: { files: [{ state: 'ready', attachment: file }] } });
  await before.write('My cat');
  await before.close();
  const after = await start(world);
  await world.clock.pass(0);
  expect(after.session.chat.messages()).toMatchObject([{ text: 'My cat', attachments: [file] }]);
});

test('A sticker needs no words beside it, and comes back with Undo', async () => {
  const world = createWorld();
  const { draft, submit, edit, outbox, session } = await start(world);
  const sticker: ArtworkRef = { pack: 'p', id: 'laugh', kind: 'sticker', sha256: 'a'.repeat(64), label: 'Laugh' };
  draft.keepArtwork([sticker]);
  await submit();
  await world.clock.pass(100);
  expect(session.chat.messages()).toMatchObject([{ text: 'Sticker: Laugh', artwork: [sticker] }]);
  expect(draft.artwork).toEqual([]);

  saveSendDelay(world.settings, 10);
  draft.keepArtwork([sticker]);
  draft.write('Oh no');
  await submit();
  expect(draft.artwork).toEqual([]);
  await edit(outbox.messages().at(-1)?.id ?? '');
  expect([draft.text, draft.artwork]).toEqual(['Oh no', [sticker]]);
});

test('Words that change while their files are on their way wait for another press', async () => {
  const { draft, files, submit, statuses, texts } = await start(createWorld());
  files.finish = async () => {
    draft.write('Our gard');
    return true;
  };
  draft.write('Our gardne');
  await submit();
  expect([texts(), draft.text]).toEqual([[], 'Our gard']);
  expect(statuses.at(-1)?.text).toBe('Your files are uploaded. Press Send to send your message.');
});

test('While a message waits for its files, another press does nothing', async () => {
  const world = createWorld();
  const { draft, files, submit, texts } = await start(world);
  const sha256 = 'ab'.repeat(32);
  const photo = { url: `https://files.example/${sha256}`, sha256, key: 'cd'.repeat(32), name: 'photo.png' };
  let uploaded = () => {};
  const upload = new Promise<boolean>((resolve) => (uploaded = () => resolve(true)));
  files.finish = () => upload;
  draft.keepFiles(withAttachments(EMPTY_TRAY, [photo]));
  draft.write('look');
  const presses = [submit()];
  draft.write('look, a cat');
  presses.push(submit());
  uploaded();
  await Promise.all(presses);
  await world.clock.pass(1_000);
  expect([texts(), draft.text]).toEqual([['look'], ', a cat']);

  await submit();
  await world.clock.pass(0);
  expect(texts()).toEqual(['look', ', a cat']);
});

test('What cannot be sent stays in the box, with a reason', async () => {
  const world = createWorld();
  const { write, draft, statuses } = await start(world);
  await write('x'.repeat(2001));
  expect(draft.text).toHaveLength(2001);

  world.person.signEvent.mockRejectedValue(new Error('The signer is not connected.'));
  await world.clock.sleep(13 * HOUR);
  await write('Hello');
  expect(statuses.at(-1)?.text).toMatch(/^Your Nostr account is not connected in this tab/);
  expect(draft.text).toBe('Hello');
  expect(chatEvents(world)).toHaveLength(0);
});

test('A message that waited for more than a day is written anew when the person asks for it', async () => {
  const world = createWorld();
  const first = await start(world);
  first.network.connected = false;
  await first.write('Late');
  await first.close();
  await world.clock.sleep(25 * HOUR);

  const { outbox, texts } = await start(world);
  await world.clock.sleep(HOUR);
  expect(texts()).toEqual([]);
  const [late] = outbox.messages();
  await outbox.retry(late?.id ?? '');
  await world.clock.pass(0);
  expect(texts()).toEqual(['Late']);
  expect(outbox.pending).toBe(0);
});

test('another person’s unsent message on this device is never sent in this person’s name', async () => {
  const world = createWorld();
  const first = await start(world);
  first.network.connected = false;
  await first.write('From Ann');
  await first.close();

  const other = localIdentity(generateDeviceKeys().secretKey);
  const second = await start({ ...world, person: { pubkey: other.pubkey, signEvent: vi.fn(other.signEvent) } });
  await world.clock.sleep(HOUR);
  expect(second.outbox.messages()).toMatchObject([{ text: 'From Ann', state: 'moved' }]);
  expect([chatEvents(world), second.statuses]).toEqual([[], []]);
});

test('A message is answered, corrected, reacted to and taken back, and the others see the same', async () => {
  const world = createWorld();
  const ann = await start(world);
  const other = localIdentity(generateDeviceKeys().secretKey);
  const ben = await start({
    ...world,
    ...createStorage(),
    person: { pubkey: other.pubkey, signEvent: vi.fn(other.signEvent) },
    deviceSk: generateDeviceKeys().secretKey,
  });
  const look = async (person: typeof ann) => {
    await world.clock.pass(100);
    const { byKey } = buildConversation(person.session.chat.messages());
    return [...byKey.values()].map(({ shown, reply, retracted }) => [shown.text, reply !== undefined, retracted]);
  };
  const keyOf = (person: typeof ann, text: string) => {
    const message = person.session.chat.messages().find((each) => each.text === text);
    return message ? messageKey(refOf(message)) : '';
  };

  await ann.write('Tee at four?');
  await look(ben);
  const question = keyOf(ben, 'Tee at four?');
  ben.actions.reply(question);
  await ben.write('Yes');
  await ben.actions.react(question, '👍');
  ann.actions.editLatest();
  expect(ann.draft.text).toBe('Tee at four?');
  await ann.write('Tea at four?');
  expect(ann.draft.subject).toBeNull();
  for (const person of [ann, ben]) {
    expect(await look(person)).toEqual([
      ['Tea at four?', false, false],
      ['Yes', true, false],
    ]);
    const [participant, messageId = ''] = question.split(':');
    const reactions = reactionIndex(person.session.chat.messages()).for({ participant: participant ?? '', messageId });
    expect(reactions.get('👍')).toHaveLength(1);
  }

  // nothing was changed, so nothing is sent
  const sent = chatEvents(world).length;
  ann.actions.editLatest();
  await ann.submit();
  expect([chatEvents(world).length, ann.draft.subject]).toEqual([sent, null]);

  await ann.actions.retract(question);
  expect(await look(ben)).toEqual([
    ['Tea at four?', false, true],
    ['Yes', true, false],
  ]);
});

test('Of a message whose first version is out of reach, its correction can be reacted to and taken back', async () => {
  const world = createWorld();
  const before = await start(world);
  const other = localIdentity(generateDeviceKeys().secretKey);
  const ben = await start({
    ...world,
    ...createStorage(),
    person: { pubkey: other.pubkey, signEvent: vi.fn(other.signEvent) },
  });
  await before.write('Tee?');
  await world.clock.pass(0);
  before.actions.editLatest();
  await before.write('Tea?');
  await world.clock.pass(100);
  await before.close();
  const correction = chatEvents(world)[1] as NostrEvent;
  world.relay.forget();
  await world.relay.connect().publish(correction);

  const after = await start(world);
  await world.clock.pass(100);
  expect(after.texts()).toEqual(['Tea?']);
  const [message] = after.session.chat.messages();
  const key = message ? messageKey(refOf(message)) : '';
  await after.actions.react(key, '👍');
  await after.actions.retract(key);
  await world.clock.pass(100);
  const messages = ben.session.chat.messages();
  const [entry] = buildConversation(messages).byKey.values();
  expect(entry).toMatchObject({ original: { text: 'Tee?' }, retracted: true });
  expect(entry && reactionIndex(messages).for(refOf(entry.original)).get('👍')).toHaveLength(1);
});
