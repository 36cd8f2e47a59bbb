import { expect, test } from 'vitest';
import type { NostrEvent } from '../../../../lib/nostr/event.ts';
import { KINDS } from '../../../../lib/room/kinds.ts';
import { createPerson } from '../../../../lib/session/person-fixture.ts';
import { authoritySk, createWorld, roomId } from '../../../../lib/session/session-fixture.ts';
import { conversationIn } from '../conversation-fixture.ts';
import { createMessageQueue } from '../send/queue-message.ts';
import { createOutbox } from './outbox.ts';
import { createStorage, waitingFiles } from './outbox-fixture.ts';
import { createSavedMessages } from './saved-messages.ts';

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

  const { store, lock } = createStorage();
  const outbox = createOutbox({
    clock,
    saved: createSavedMessages(store, lock, roomId),
    connected: () => true,
    onAcknowledged() {},
    onStorageHold() {},
  });
  const conversation = conversationIn(bob.here());
  const { log, me } = conversation;
  log.onChange((messages) => {
    void outbox.arrived(messages.filter(({ participant }) => participant === me).map(({ id }) => id));
  });
  const waiting = waitingFiles(roomId, store);
  const queue = createMessageQueue({ conversation, outbox, renew: async () => undefined, waiting });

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
