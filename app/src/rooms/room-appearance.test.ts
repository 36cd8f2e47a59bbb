import { expect, test } from 'vitest';
import { watchRoomName } from '../../../lib/chat/room-name.ts';
import { randomBytes } from '../../../lib/crypto/bytes.ts';
import { publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import { messageOf } from '../../../lib/message-of.ts';
import { roomInvitation } from '../../../lib/room/invitations/invitation.ts';
import { encodeRoomLink } from '../../../lib/room/links/room-link.ts';
import { createPerson } from '../../../lib/session/person-fixture.ts';
import { authoritySk, createWorld, openSession, roomId } from '../../../lib/session/session-fixture.ts';
import { KEY_MISSING } from '../conversation/notes/lock-lines.ts';
import { roomOnRelay } from '../home-node/people-on-node-fixture.ts';
import type { OpenRoom } from '../open/open-room.ts';
import { createRoomContext, type RoomAccess } from '../open/room-context.ts';
import { personInMemory } from '../records/records-fixture.ts';
import { loadSavedRoom, writeSavedRoom } from '../records/saved-room.ts';
import { createSayToRoom } from '../room/facts/say-to-room.ts';
import { followOpenRoomAppearance } from './room-appearance.ts';

test('a room is called what its people call it, on screen, in the list and on the next visit', async () => {
  const { clock, relay } = createWorld();
  const [ann, ben] = [openSession({ clock, relay }, 'Ann'), openSession({ clock, relay }, 'Ben')];
  for (const session of [ann, ben]) await session.join();
  const records = personInMemory();
  writeSavedRoom(records, { roomId, link: 'link', name: 'Old', openedAt: 1, readAt: 0, readIds: [] });
  const around = { session: ben, person: { records }, page: { clock, random: () => 0 } };
  const visit = () => {
    const room = Object.assign(createRoomContext('link', 'Old'), around) as unknown as OpenRoom;
    followOpenRoomAppearance(room, () => {});
    return room;
  };

  const room = visit();
  const names = watchRoomName(ann, { clock, random: () => 0, onChange() {} });
  await names.rename('Choir');
  await clock.pass(5);
  expect([room.title, loadSavedRoom(records, roomId)?.name]).toEqual(['Choir', 'Choir']);
  await room.close();
  const again = visit();
  expect(again.title).toBe('Choir');

  // the session has heard of the change before the name is followed
  await again.close();
  await names.rename('Altos');
  await clock.pass(5);
  expect([visit().title, loadSavedRoom(records, roomId)?.name]).toEqual(['Altos', 'Altos']);
});

test('a name given by a member who was removed falls, and the room is called as its link calls it', async () => {
  const { clock, relay } = createWorld();
  const ann = openSession({ clock, relay }, 'Ann', { room: { authoritySk } });
  const mallory = openSession({ clock, relay }, 'Mallory');
  for (const session of [ann, mallory]) await session.join();
  const records = personInMemory();
  const invitation = roomInvitation(randomBytes(32), publicKeyOf(authoritySk), true);
  const link = encodeRoomLink('https://rooms.example/j/', { invitation, relays: [], iceUrls: [], name: 'Choir' });
  writeSavedRoom(records, { roomId, link, name: 'Choir', openedAt: 1, readAt: 0, readIds: [] });
  const around = { session: ann, person: { records }, page: { clock, random: () => 0 } };
  const visit = () => {
    const room = Object.assign(createRoomContext(link, 'Choir'), around) as unknown as OpenRoom;
    followOpenRoomAppearance(room, () => {});
    return room;
  };
  const room = visit();
  const names = () => [room.title, loadSavedRoom(records, roomId)?.name, visit().title];
  await watchRoomName(mallory, { clock, random: () => 0, onChange() {} }).rename('Mallory’s');
  await clock.pass(5);
  expect(names()).toEqual(['Mallory’s', 'Mallory’s', 'Mallory’s']);
  await ann.rekey({ removed: [mallory.participant] });
  await clock.pass(1000);
  expect(names()).toEqual(['Choir', 'Choir', 'Choir']);
});

test('a device that lacks the room’s present key says so when its member changes the room, and changes it once the key is there', async () => {
  const world = createWorld();
  const { clock } = world;
  const ann = createPerson(world, 'Ann', { room: { authoritySk } });
  const ben = createPerson(world, 'Ben');
  for (const person of [ann, ben]) await person.comes();
  await ann.here().rekey({ scheduled: true });
  for (const person of [ann, ben]) await person.goes();
  const laptop = createPerson(world, 'Ben');
  await laptop.comes();

  const session = laptop.here();
  const around = { session, person: { records: personInMemory() }, page: { clock, random: () => 0 } };
  const room = Object.assign(createRoomContext('link', 'Old'), around) as unknown as OpenRoom;
  const appearance = followOpenRoomAppearance(room, () => {});
  const changes: readonly (() => Promise<unknown>)[] = [
    () => appearance.rename('Choir'),
    () => appearance.replaceLogo(null),
    () => createSayToRoom(room)({ op: 'hand', up: true }),
  ];
  const tryAll = () => Promise.all(changes.map((change) => change().then(() => 'done', messageOf)));
  const refused = tryAll();
  await clock.pass(10_000);
  expect(await refused).toEqual(changes.map(() => KEY_MISSING));

  const outcome = tryAll();
  await ann.comes();
  await clock.pass(10_000);
  expect([await outcome, room.title]).toEqual([changes.map(() => 'done'), 'Choir']);
});

test('the name that a person gives a private chat is theirs alone; until then it is called like the other person', async () => {
  const { clock, relay } = createWorld();
  const [ann, ben] = [openSession({ clock, relay }, 'Ann'), openSession({ clock, relay }, 'Ben')];
  for (const session of [ann, ben]) await session.join();
  await clock.pass(5);
  const policy = { tier: 'open', members: [ann.participant, ben.participant] };
  const enter = (session: typeof ann) => {
    const records = personInMemory();
    writeSavedRoom(records, { roomId, link: 'link', name: 'Private chat', openedAt: 1, readAt: 0, readIds: [] });
    const around = { session, person: { records }, page: { clock, random: () => 0 } };
    const room = Object.assign(createRoomContext('link', 'Private chat'), around) as unknown as OpenRoom;
    room.load({ roomId, policy, name: 'Private chat' } as unknown as RoomAccess);
    return { room, records, appearance: followOpenRoomAppearance(room, () => {}) };
  };

  const [hers, his] = [enter(ann), enter(ben)];
  expect([hers.room.title, his.room.title]).toEqual(['Ben', 'Ann']);
  await hers.appearance.rename('the plumber');
  // an older program tells all members
  await watchRoomName(ann, { clock, random: () => 0, onChange() {} }).rename('the plumber');
  await clock.pass(5);
  expect([hers.room.title, his.room.title]).toEqual(['the plumber', 'Ann']);
  expect(loadSavedRoom(hers.records, roomId)).toMatchObject({ name: 'Ben', chatLabel: 'the plumber' });

  await hers.appearance.rename('');
  expect(hers.room.title).toBe('Ben');
});

test.each(['made on', 'moved to'])('newcomers read the name of a room that its keeper has %s a node', async (how) => {
  const isMoved = how === 'moved to';
  const world = await roomOnRelay();
  const { clock, computer, passUntil } = world;
  const ann = isMoved ? world.ann : await computer(2);
  if (isMoved) await ann.movesRoom();
  else await ann.makesRoom('Garden');
  const { link } = ann.room();
  const ben = await computer(3);
  await ben.asks(link);
  await ann.answers('letIn');
  const look = (room: OpenRoom) => followOpenRoomAppearance(room, () => {});
  const [anns, bens] = [look(ann.room()), look(ben.room())];
  await clock.pass(5000);
  expect([bens.name, ben.room().title]).toEqual(['Garden', 'Garden']);

  // she has said it, and does not take back what the room is called since
  await passUntil(bens.rename('Allotment'));
  anns.close();
  look(ann.room());
  await clock.pass(5000);
  expect(bens.name).toBe('Allotment');
});
