import { beforeEach, expect, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import { createLife, type Life } from '../../../../lib/flow/life.ts';
import { createListeners } from '../../../../lib/flow/listeners.ts';
import type { PublishEvidence } from '../../../../lib/nostr/delivery-evidence.ts';
import { generateDeviceKeys, localIdentity } from '../../../../lib/room/credentials/local-identity.ts';
import { deriveRoom } from '../../../../lib/room/room-keys.ts';
import { createRoomSession } from '../../../../lib/session/room-session.ts';
import { createMemoryStore } from '../../../../lib/storage/memory-store.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { createMemoryRelay } from '../../../../testing/memory-relay.ts';
import type { Person } from '../../account/person.ts';
import { createChatArtPicker } from '../../chat-art/chat-art-picker.ts';
import { createComposer } from '../../conversation/composer/composer.ts';
import { createConversationScreen } from '../../conversation/conversation-screen.ts';
import { createLogScreen } from '../../conversation/log/show-log.ts';
import type { RoomFiles } from '../../files/page-files.ts';
import { openRoom } from '../../open/open-room.ts';
import type { Page } from '../../open/page.ts';
import { createRoomContext, type RoomAccess } from '../../open/room-context.ts';
import { createRoomStage } from '../../open/room-stage.ts';
import { createParticipantPhotos } from '../../pictures/participant-photos.ts';
import { createDeviceStore } from '../../records/stores.ts';
import type { PoolView } from '../../relays/pool-view.ts';
import { roomNews } from '../../rooms/list/room-news.ts';
import { createRoomPhotos } from '../people/room-photos.ts';
import { type RoomConversations, roomConversations } from './room-conversations.ts';

const NO_FILES = {
  attach: () => ({
    destination: { kind: 'off' },
    add() {},
    addText: () => false,
    finish: async () => true,
    pause() {},
  }),
  receive: () => expect.fail('no message has a file'),
  heard() {},
  waiting: { reason: () => null, onChange: () => () => {} },
} as unknown as RoomFiles;

beforeEach(() => document.body.replaceChildren());

const put = <Tag extends keyof HTMLElementTagNameMap>(tag: Tag) =>
  document.body.appendChild(document.createElement(tag));

/** A window with one place for conversations, and Ann in front of it. */
function openWindow() {
  const clock = createFakeClock();
  const stage = createRoomStage();
  const records = createMemoryStore();
  const lock: Page['lock'] = (_name, work) => work();
  const archives = { flushed: async () => true };
  const shared = { window, clock, stage, lock, random: () => 0, store: records, archives };
  const page = { ...shared, showStatus() {} } as unknown as Page;
  const person = { ...createLife(), records, name: () => 'Ann' } as unknown as Person;
  const identity = localIdentity(generateDeviceKeys().secretKey);

  const store = createDeviceStore(records);
  const picker = createChatArtPicker({ store, clock, say() {} });
  const composer = createComposer(put('form'), picker);
  const [viewport, unsent] = [put('div'), put('div')];
  const log = viewport.appendChild(document.createElement('div'));
  const screen = createConversationScreen({
    composer,
    picker,
    store,
    unsent,
    clock,
    search: { follow: () => () => {}, open() {} },
    diagnose() {},
    showLog: createLogScreen({
      viewport,
      log,
      clock,
      arrivals: put('p'),
      invite() {},
      joinRule: () => '',
      readers: () => null,
      write() {},
    }),
  });

  /** Ann opens a room in which Ben sits already. */
  async function enter(title: string) {
    const secret = crypto.getRandomValues(new Uint8Array(32));
    const relay = createMemoryRelay();
    const join = async (name: string, person = localIdentity(generateDeviceKeys().secretKey)) => {
      const transport = relay.connect();
      const { secretKey: deviceSk } = generateDeviceKeys();
      const device = { deviceSk, transport, clock, random: () => 0 };
      const session = createRoomSession({ room: { secret }, device, person: { identity: person, name } });
      await session.join();
      return { session, transport };
    };
    const { session: ben } = await join('Ben');
    const { session, transport } = await join('Ann', identity);

    const connection = createListeners();
    const line = {
      ...transport,
      connected: true,
      onConnection: connection.add,
      onWritable: () => () => {},
      publishEvidence: () => ({ pending: 0, relays: [{ acked: true, keeps: true }] }) as unknown as PublishEvidence,
      askBack() {},
    };
    const room = createRoomContext(title, title);
    room.load({ roomId: deriveRoom(secret).roomId, policy: null } as RoomAccess);
    stage.show(room);
    const joined = { session, transport: line as unknown as PoolView };
    room.enter(joined);
    const open = openRoom(room, joined, person, page);
    const conversations: RoomConversations = roomConversations(open, {
      files: NO_FILES,
      composer,
      photos: createRoomPhotos(session, createParticipantPhotos(person.records)),
      news: roomNews(open),
      showPerson: () => {},
      addressOf: () => null,
      standing: () => ({}),
      sent() {},
    });
    stage.whileShown(room, (shown) => screen.show(conversations.main, shown));
    await clock.pass(1000);
    return {
      room,
      conversations,
      relay,
      ben,
      heard: () => ben.chat.messages().map(({ text }) => text),
      connect(connected: boolean) {
        line.connected = connected;
        connection.tell();
      },
    };
  }

  return {
    clock,
    stage,
    screen,
    enter,
    async writes(text: string) {
      composer.focus();
      await userEvent.keyboard(`${text}{Enter}`);
      await clock.pass(100);
    },
    texts: () => [...log.querySelectorAll('.words')].map((words) => words.textContent),
    unsent: () => [...unsent.querySelectorAll('.unsent-text')].map((words) => words.textContent),
  };
}

test('two rooms are alive at once: one on screen and one docked, and both receive and send', async () => {
  const { clock, stage, enter, writes, texts, unsent } = openWindow();
  const choir = await enter('Choir');
  choir.connect(false);
  await writes('Who has the notes?');
  expect([unsent(), choir.heard()]).toEqual([['Who has the notes?'], []]);
  stage.hold(choir.room);
  stage.show(null);
  expect([texts(), unsent()]).toEqual([[], []]);

  const garden = await enter('Garden');
  await writes('It rains');
  await choir.ben.chat.send('Has anybody seen them?');
  await garden.ben.chat.send('At last');
  await clock.pass(1000);
  const { delivery } = garden.conversations.main;
  const [rain] = garden.conversations.main.conversation.log.messages();
  const marks = () => [delivery.stateOf(rain?.id ?? ''), unsent(), texts()];
  const before = marks();
  expect([garden.heard(), before]).toEqual([
    ['It rains', 'At last'],
    ['sent', [], ['It rains', 'At last']],
  ]);

  choir.connect(true);
  await clock.pass(1000);
  choir.connect(true);
  await clock.pass(60_000);
  expect(choir.heard()).toEqual(['Who has the notes?', 'Has anybody seen them?']);
  expect(choir.relay.events.filter(({ kind }) => kind === 1460)).toHaveLength(2);
  expect(marks()).toEqual(before);

  expect([stage.bringBack('Choir'), garden.room.current()]).toEqual([true, false]);
  await clock.pass(1000);
  expect([texts(), unsent()]).toEqual([['Who has the notes?', 'Has anybody seen them?'], []]);
  await writes('Here they are');
  expect(choir.heard()).toHaveLength(3);
});

test('a conversation beside the room’s own is shown, written in and sent from in the same way', async () => {
  const { clock, stage, screen, enter, writes, texts } = openWindow();
  const { room, conversations, ben, heard } = await enter('Choir');
  await writes('Hello, everybody');
  const beside: Life = createLife();
  stage.whileShown(room, () => screen.show(conversations.named('Sopranos'), beside));
  await clock.pass(1000);
  expect(texts()).toEqual([]);

  await writes('Who sings the solo?');
  const theirs = ben.channel('Sopranos');
  await clock.pass(1000);
  await theirs.send('You do');
  await clock.pass(1000);
  expect([texts(), theirs.messages().map(({ text }) => text)]).toEqual([
    ['Who sings the solo?', 'You do'],
    ['Who sings the solo?', 'You do'],
  ]);
  expect(heard()).toEqual(['Hello, everybody']);
});
