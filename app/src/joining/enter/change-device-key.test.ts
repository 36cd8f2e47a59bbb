import { expect, test } from 'vitest';
import { publicKeyOf } from '../../../../lib/crypto/nostr-keys.ts';
import { sealEnvelope } from '../../../../lib/files/envelope.ts';
import { localIdentity } from '../../../../lib/room/credentials/local-identity.ts';
import { createMemoryStore } from '../../../../lib/storage/memory-store.ts';
import { expectWarning } from '../../../../testing/expect-warning.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { createMemoryRelay } from '../../../../testing/memory-relay.ts';
import { seededRandom } from '../../../../testing/moody-relay.ts';
import type { Account } from '../../account/account-context.ts';
import { openRoomDraft } from '../../conversation/composer/room-draft.ts';
import { createAttachToRoom } from '../../files/attach/attach-to-room.ts';
import { chooseFileServer } from '../../files/storage-plan.ts';
import { recordUpload } from '../../files/upload-records.ts';
import { forgetOwnCredentials, roomDeviceKey } from '../../records/device-records.ts';
import { GUEST_NAME, savePersonName, takeGuestName } from '../../records/person-name.ts';
import { loadSavedRoom } from '../../records/saved-room.ts';
import { leaveSavedRoom } from '../../records/saved-rooms.ts';
import { createDeletionMaterials } from '../../tidy-up/deletion-material.ts';
import { gatherMaterial } from '../../tidy-up/gather-material.ts';
import { openWindow } from '../ways-in-fixture.ts';

test('members cannot tell by the device that a guest has signed in since, and what the guest left can still be deleted', async () => {
  const clock = createFakeClock();
  const window = openWindow({ clock, relay: createMemoryRelay() });
  const { ways, stage, records, person } = window;
  await ways.start({ name: 'Choir', asks: false, lifetime: null }, new AbortController().signal);
  await clock.pass(3000);
  const { roomId, device: guest, participant } = window.room().session;
  const photo = { url: 'https://files.example/photo', sha256: 'ab'.repeat(32) };
  recordUpload(records, roomId, photo);

  const signer = localIdentity(new Uint8Array(32).fill(5));
  await person.account.replace({ pubkey: signer.pubkey, method: 'nsec', signer } as unknown as Account);
  async function comesBack() {
    stage.show(null);
    await clock.pass(3000);
    ways.openSaved(roomId);
    await clock.pass(3000);
    if (stage.shown?.phase.at === 'door') await ways.join(stage.shown, { byNameAlone: false });
    await clock.pass(3000);
    return window.room().session;
  }
  const { device, participant: account } = await comesBack();
  expect([account === participant, device === guest]).toEqual([false, false]);
  expect((await comesBack()).device).toBe(device);

  const material = gatherMaterial(records, roomId, 0, () => []);
  if (!material) throw new Error('The room is not in the list.');
  const { visits } = createDeletionMaterials(records).joined(material);
  expect(visits.map(({ deviceSk, uploads }) => [publicKeyOf(deviceSk), uploads.map(({ url }) => url)])).toEqual([
    [guest, [photo.url]],
    [device, []],
  ]);
});

const DAY_MS = 24 * 60 * 60 * 1000;

const accountOf = (byte: number) => {
  const signer = localIdentity(new Uint8Array(32).fill(byte));
  return { pubkey: signer.pubkey, method: 'nsec', signer } as unknown as Account;
};

function start() {
  const clock = createFakeClock();
  const relay = createMemoryRelay();
  return {
    clock,
    open(device = createMemoryStore()) {
      const window = openWindow({ clock, relay }, { device });
      return Object.assign(window, {
        async enters(link: string) {
          window.stage.show(null);
          await clock.pass(3000);
          window.ways.open(link);
          await clock.pass(3000);
          if (window.stage.shown?.phase.at === 'door')
            await window.ways.join(window.stage.shown, { byNameAlone: false });
          await clock.pass(5000);
          return window.room().session;
        },
        async startsRoom() {
          const room = { name: 'Choir', asks: false, lifetime: null };
          await window.ways.start(room, new AbortController().signal);
          await clock.pass(3000);
          return loadSavedRoom(window.records, window.room().session.roomId)?.link ?? '';
        },
      });
    },
  };
}

test('what a person has not sent yet is there again after another person was in the room from this computer', async () => {
  const { clock, open } = start();
  const { records, person, room, startsRoom, enters } = open();
  await person.account.replace(accountOf(5));
  const link = await startsRoom();
  const draft = () => openRoomDraft({ records, clock }, room().session);
  const words = { text: 'Dear all', picked: new Map(), reply: null };
  const before = draft();
  before.restore();
  before.save(words);
  await person.account.replace(accountOf(6));
  await enters(link);
  expect(draft().restore()).toBeNull();
  await person.account.replace(accountOf(5));
  await enters(link);
  expect(draft().restore()).toEqual(words);
});

test('a guest who signs in after the room has changed its key gets the new one, though no other member is there', async () => {
  const { clock, open } = start();
  const [ann, ben, cem] = [open(), open(), open()];
  const link = await ann.startsRoom();
  await ben.enters(link);
  const { participant } = await cem.enters(link);
  ben.stage.show(null);
  await clock.pass(3000);
  await ann.room().session.rekey({ removed: [participant] });
  for (const { stage } of [ann, cem]) stage.show(null);
  await ben.person.account.replace(accountOf(5));
  const { epoch, isBehind } = await ben.enters(link);
  expect([epoch, isBehind]).toEqual([1, false]);
});

test('a guest in one window keeps their key while a person with an account is in the room in another window', async () => {
  const { open } = start();
  const device = createMemoryStore();
  const [guest, other] = [open(device), open(device)];
  const link = await guest.startsRoom();
  await other.person.account.replace(accountOf(5));
  const { session } = guest.room();
  const sessions = [session, await other.enters(link)];
  const keys = sessions.map((each) => publicKeyOf(roomDeviceKey(guest.records, each.roomId, 0, each.device)));
  expect(keys).toEqual(sessions.map((each) => each.device));
  expect(new Set(keys).size).toBe(2);
});

type Photo = { readonly envelope: Blob; readonly url: string; readonly sha256: string };

test('photos that a guest has sent come back to their server with the guest’s key, or not at all, after they have signed in', async () => {
  const { open } = start();
  const window = open();
  const { records, person, page, room, startsRoom, enters } = window;
  const link = await startsRoom();
  const { roomId, device: guest } = room().session;
  const [first, second] = [1, 2].map((size) => {
    const { envelope, sha256 } = sealEnvelope(new Uint8Array(size), { name: 'photo', type: '' });
    return { envelope: new Blob([envelope]), url: `https://files.example/${sha256}`, sha256 };
  }) as [Photo, Photo];
  recordUpload(records, roomId, first, guest);

  const signers: string[] = [];
  const fetch = async (_: string, { method, body, headers }: RequestInit) => {
    if (method === 'HEAD') return new Response(null, { status: 404 });
    const photo = [first, second].find(({ envelope }) => envelope === body);
    const [, signed = ''] = new Headers(headers).get('Authorization')?.split(' ') ?? [];
    signers.push(JSON.parse(atob(signed)).pubkey);
    return Response.json({ ...photo, size: photo?.envelope.size });
  };
  chooseFileServer(page.store, 'https://files.example');
  const { giveBackFrom } = createAttachToRoom({ ...page, fileServers: [], window: { fetch } } as never);
  const opens = (photo: Photo) => giveBackFrom(room(), null)(photo, photo.envelope);

  await person.account.replace(accountOf(5));
  await enters(link);
  // the guest is still in the room in another window
  recordUpload(records, roomId, second, guest);
  for (const photo of [first, second]) await opens(photo);
  expect(signers).toEqual([guest, guest]);

  expectWarning('could not be given back');
  records.remove(`quendle.device.${roomId}`);
  await opens(first);
  expect(signers).toEqual([guest, guest]);
});

test('a person who stays unknown in a room bears no name there that they have said under their account', async () => {
  const { clock, open } = start();
  const [ann, ben] = [open(), open()];
  const link = await ann.startsRoom();
  savePersonName(ben.records, null, 'Shadow');
  await ben.enters(link);
  const seen = () => ann.room().session.participants()[1]?.name;
  expect(seen()).toBe('Shadow');

  const { pubkey } = accountOf(5);
  ben.person.account.recall({ pubkey, method: 'bunker' });
  takeGuestName(ben.records, pubkey);
  savePersonName(ben.records, pubkey, 'Ben Miller');
  // the signer is away, and the room opens for the guest
  await ben.enters(link);
  expect(seen()).toBe('Shadow');

  for (const name of GUEST_NAME) ben.records.remove(name);
  ben.stage.show(null);
  await clock.pass(3000);
  ben.ways.open(link);
  await clock.pass(3000);
  expect(ben.stage.shown?.phase.at).toBe('door');
});

test.each([1, 2, 3, 4])(
  'members never see one device or one name under two keys when several people use a computer (seed %i)',
  async (seed) => {
    const random = seededRandom(seed);
    const { clock, open } = start();
    const [ann, computer] = [open(), open()];
    const { account } = computer.person;
    const link = await ann.startsRoom();
    const { roomId } = ann.room().session;
    const people = [null, accountOf(5), accountOf(6)].map((who, index) => ({
      who,
      name: `Name ${index}`,
      devices: new Set<string>(),
    }));
    for (let visit = 0; visit < 12; visit++) {
      const person = people[Math.floor(random() * people.length)];
      if (!person) continue;
      const { who, name, devices } = person;
      if (account.current) forgetOwnCredentials(computer.records);
      await account.signOut();
      if (who) takeGuestName(computer.records, who.pubkey);
      if (who) await account.replace(who);
      savePersonName(computer.records, who?.pubkey ?? null, name);
      const { device, participant } = await computer.enters(link);
      devices.add(device);
      const seen = ann
        .room()
        .session.participants()
        .find((each) => each.participant === participant);
      expect(seen).toMatchObject({ name, devices: [device] });
      if (random() < 0.4) leaveSavedRoom(computer.records, roomId);
      computer.stage.show(null);
      await clock.pass(3000);
      if (random() < 0.3) await clock.sleep(20 * DAY_MS);
    }
    // each kept theirs, too
    expect(people.map(({ devices }) => devices.size)).toEqual([1, 1, 1]);
    expect(new Set(people.flatMap(({ devices }) => [...devices])).size).toBe(3);
  },
);
