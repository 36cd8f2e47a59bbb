import { expect, test } from 'vitest';
import type { NostrEvent } from '../../../../lib/nostr/event.ts';
import { KINDS } from '../../../../lib/room/kinds.ts';
import { createPerson, type Person } from '../../../../lib/session/person-fixture.ts';
import { authoritySk, createWorld, roomId, type World } from '../../../../lib/session/session-fixture.ts';
import type { Status } from '../../shell/status-line.ts';
import { conversationIn } from '../conversation-fixture.ts';
import { createMessageQueue } from '../send/queue-message.ts';
import { messageRenewer } from '../send/renew-message.ts';
import { restoreOutbox } from '../send/restore-outbox.ts';
import { withAccess } from '../send/send-access.ts';
import { createOutbox } from './outbox.ts';
import { createStorage, waitingFiles } from './outbox-fixture.ts';
import { createSavedMessages } from './saved-messages.ts';

/** What a person sends from the room, and what they are told of it. */
function openOutbox({ clock }: World, person: Person, { store, lock } = createStorage()) {
  const network = { connected: true };
  const session = person.here();
  const outbox = createOutbox({
    clock,
    saved: createSavedMessages(store, lock, roomId),
    connected: () => network.connected,
    waitsFor: () => (session.isBehind ? 'Waiting for the key' : null),
    onAcknowledged() {},
    onStorageHold() {},
  });
  const conversation = conversationIn(session);
  const { log, me } = conversation;
  log.onChange((messages) => {
    void outbox.arrived(messages.filter(({ participant }) => participant === me).map(({ id }) => id));
  });
  const statuses: Status[] = [];
  const say = (status: Status) => void statuses.push(status);
  const renew = messageRenewer({ conversation, say });
  const queue = createMessageQueue({ conversation, outbox, renew, waiting: waitingFiles(roomId, store) });
  return { outbox, network, conversation, log, queue, statuses, say };
}

test('a message that went out unconfirmed while the key changed is read once, and leaves the outbox', async () => {
  const world = createWorld();
  const { clock, relay } = world;
  const ann = createPerson(world, 'Ann', { room: { authoritySk } });
  const transport = relay.connect();
  /** What the relay sends to Bob meanwhile is lost. */
  let isDeaf = false;
  const missed: (() => void)[] = [];
  const hear = (event: NostrEvent, give: () => void) => {
    if (isDeaf && event.kind === KINDS.ROOM_REKEY) missed.push(give);
    if (!isDeaf) give();
  };
  const subscribe: typeof transport.subscribe = (filters, onEvent, onStoredEnd) =>
    transport.subscribe(filters, (event) => hear(event, () => onEvent(event)), onStoredEnd);
  const bob = createPerson(world, 'Bob', { device: { transport: { ...transport, subscribe } } });
  for (const person of [ann, bob]) await person.comes();

  const { outbox, log, queue } = openOutbox(world, bob);

  isDeaf = true;
  await ann.here().rekey({ scheduled: true });
  await clock.pass(600_000);
  relay.refuse = () => ({ error: new Error('no relay answered in time'), kept: true });
  await queue(log.prepare('Once'));
  await clock.pass(1000);
  expect([outbox.messages()[0]?.state, ann.reads()]).toEqual(['unknown', []]);

  relay.refuse = () => null;
  isDeaf = false;
  for (const give of missed) give();
  outbox.wake();
  await clock.pass(30_000);
  expect([outbox.messages(), bob.reads(), ann.reads()]).toEqual([[], ['Bob: Once'], ['Bob: Once']]);
  const ids = relay.events.flatMap((event) => log.read(event)?.id ?? []);
  expect([ids.length, new Set(ids).size]).toEqual([2, 1]);
});

test('a message that waits while a member is removed goes out once, and never under the key that they have', async () => {
  const world = createWorld();
  const { clock, relay } = world;
  const ann = createPerson(world, 'Ann', { room: { authoritySk } });
  const [ben, cat] = ['Ben', 'Cat'].map((name) => createPerson(world, name)) as [Person, Person];
  for (const person of [ann, ben, cat]) await person.comes();
  const { outbox, network, log, queue } = openOutbox(world, ben);
  const left = log.stream;
  network.connected = false;
  await queue(log.prepare('A surprise for Cat'));
  await ann.here().rekey({ removed: [cat.pubkey], by: ann.pubkey });
  await clock.pass(1000);
  network.connected = true;
  outbox.wake();
  await clock.pass(10_000);
  expect([outbox.messages(), ann.reads(), ben.reads()]).toEqual([
    [],
    ['Ben: A surprise for Cat'],
    ['Ben: A surprise for Cat'],
  ]);
  const chat = relay.events.filter(({ kind }) => kind === KINDS.CHAT);
  expect(chat.map(({ tags }) => tags.some(([, stream]) => stream === left))).toEqual([false]);
});

test('what a guest says while their device lacks the room’s new key goes out by itself once it is there, also after a restart', async () => {
  const world = createWorld();
  const { clock, relay } = world;
  const ann = createPerson(world, 'Ann', { room: { authoritySk } });
  await ann.comes();
  await ann.says('Hello');
  await ann.here().rekey({ removed: ['ee'.repeat(32)] });
  await ann.goes();

  const cat = createPerson(world, 'Cat');
  const storage = createStorage();
  await cat.comes();
  const before = openOutbox(world, cat, storage);
  const prepared = withAccess(before.conversation, () => before.log.prepare('It is me, Cat'), before.say);
  await clock.pass(10_000);
  await before.queue(await prepared);
  await clock.pass(60_000);
  expect(before.outbox.messages().map(({ reason }) => reason)).toEqual(['Waiting for the key']);
  const { stream: left } = before.log;
  const under = () =>
    relay.events
      .filter(({ kind }) => kind === KINDS.CHAT)
      .map(({ tags }) => tags.some(([, stream]) => stream === left));
  before.outbox.close();
  await cat.goes();

  await cat.comes();
  const { outbox, conversation, say } = openOutbox(world, cat, storage);
  const renew = messageRenewer({ conversation, say });
  const waiting = waitingFiles(roomId, storage.store);
  await restoreOutbox(outbox.restore(), { outbox, say, waiting, conversation: () => ({ conversation, renew }) });
  await clock.pass(60_000);
  expect([outbox.messages().length, under()]).toEqual([1, [true]]);
  await ann.comes();
  ann.here().letIn(cat.pubkey);
  await clock.pass(90_000);
  expect([outbox.messages(), ann.reads()]).toEqual([[], ['Ann: Hello', 'Cat: It is me, Cat']]);
  expect(under(), 'removed people have the key that she had').toEqual([true, false]);
});
