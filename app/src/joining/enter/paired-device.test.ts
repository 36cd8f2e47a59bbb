import { expect, onTestFinished, test, vi } from 'vitest';
import { newSecretKey, publicKeyOf } from '../../../../lib/crypto/nostr-keys.ts';
import { localIdentity } from '../../../../lib/room/credentials/local-identity.ts';
import { hostDevicePairing } from '../../../../lib/room/pairing/pairing-host.ts';
import { newPairingCode, pairingDigits } from '../../../../lib/room/pairing/pairing-wire.ts';
import { deriveRoom } from '../../../../lib/room/room-keys.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { createMemoryRelay } from '../../../../testing/memory-relay.ts';
import type { Account } from '../../account/account-context.ts';
import { hasPairingRunOut } from '../../account/who-goes-in.ts';
import { encodeShareFragment } from '../../open/share-fragment.ts';
import { forgetPasses } from '../../records/device-records.ts';
import { personName, savePersonName } from '../../records/person-name.ts';
import { loadSavedRoom } from '../../records/saved-room.ts';
import { leaveSavedRoom } from '../../records/saved-rooms.ts';
import { appearanceIn, followOwnName } from '../../room/people/own-appearance.ts';
import { openWindow } from '../ways-in-fixture.ts';

const HOUR = 60 * 60 * 1000;

/** Ann's desk, and her phone, which has no key of hers. */
async function setUp() {
  const clock = createFakeClock();
  const relay = createMemoryRelay();
  const [desk, phone] = [openWindow({ clock, relay }), openWindow({ clock, relay })];
  await desk.ways.start({ name: 'Choir', asks: false, lifetime: null }, new AbortController().signal);
  await clock.pass(0);
  const access = desk.stage.shown?.access;
  if (!access) throw new Error('The room did not open.');
  const annSk = newSecretKey();

  return {
    clock,
    desk,
    phone,
    ann: publicKeyOf(annSk),
    signer: localIdentity(annSk),
    roomId: access.roomId,
    link: `https://rooms.example/j/#${encodeShareFragment(access)}`,
    /** Opens the desk's pairing link on the phone. */
    async pairs() {
      const code = newPairingCode();
      const host = hostDevicePairing({
        ...deriveRoom(access.secret),
        transport: relay.connect(),
        clock,
        code,
        deviceSk: newSecretKey(),
        identity: localIdentity(annSk),
        async approve(device) {
          const digits = pairingDigits(code, access.roomId, device);
          expect(phone.stage.shown?.phase).toEqual({ at: 'opening', pairingDigits: digits });
          return true;
        },
      });
      onTestFinished(host.close);
      const pairing = { pairingCode: code, pairingPerson: publicKeyOf(annSk) };
      phone.ways.open(`https://rooms.example/j/#${encodeShareFragment(access, pairing)}`);
      await clock.pass(3000);
    },
    async comesBack() {
      phone.stage.show(null);
      await clock.pass(3000);
      phone.ways.openSaved(access.roomId);
      await clock.pass(3000);
      return phone.stage.shown?.phase.at;
    },
    /** As whom the phone is in the room. */
    participant: () => phone.stage.shown?.joined?.session.participant,
  };
}

test('a paired device comes back as the same person, or shows what it has kept until the person chooses who they are', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const { clock, phone, ann, roomId, pairs, comesBack, participant } = await setUp();
  const ranOut = () => hasPairingRunOut({ store: phone.records, clock }, roomId);
  await pairs();
  expect([participant(), ranOut()]).toEqual([ann, false]);
  // to the others this is Ann, and not a separate identity
  expect(appearanceIn(phone.room()).isGuest).toBe(false);
  expect([await comesBack(), participant()]).toEqual(['joined', ann]);

  await clock.sleep(13 * HOUR);
  expect([await comesBack(), ranOut()]).toEqual(['saved', true]);
  const atDoor = phone.stage.shown;
  if (!atDoor) throw new Error('The room is not on screen.');
  await phone.ways.join(atDoor, { byNameAlone: false });
  expect(atDoor.phase).toEqual({ at: 'door', problem: null });

  await pairs();
  expect([participant(), ranOut()]).toEqual([ann, false]);

  await clock.sleep(13 * HOUR);
  expect(await comesBack()).toBe('saved');
  if (phone.stage.shown) await phone.ways.join(phone.stage.shown, { byNameAlone: true });
  const visitor = participant();
  expect(visitor).not.toBe(ann);
  expect([await comesBack(), participant(), ranOut()]).toEqual(['joined', visitor, false]);
  expect(appearanceIn(phone.room()).isGuest).toBe(true);
});

test('who has a device in hand that a member added for half a day gets no later key of the room by it', async () => {
  const { clock, desk, phone, pairs, comesBack } = await setUp();
  await pairs();
  await desk.room().session.rekey({ removed: ['dd'.repeat(32)] });
  await clock.pass(1000);
  phone.stage.show(null);
  await clock.sleep(13 * HOUR);
  for (const change of [{ scheduled: true }, { removed: ['ee'.repeat(32)] }]) {
    await desk.room().session.rekey(change);
    await desk.room().session.chat.send('Only for us');
  }
  await comesBack();
  if (phone.stage.shown) await phone.ways.join(phone.stage.shown, { byNameAlone: true });
  await clock.pass(10_000);
  expect([phone.room().session.epoch, phone.room().session.chat.messages()]).toEqual([1, []]);
});

test('once a person has signed out on a device that they had paired, the next person there does not speak for them', async () => {
  const { phone, ann, signer, pairs, comesBack, participant } = await setUp();
  const { account } = phone.person;
  await account.resume({ pubkey: ann, method: 'nsec', signer } as unknown as Account);
  await pairs();
  expect(participant()).toBe(ann);
  phone.stage.show(null);
  forgetPasses(phone.records, ann);
  await account.signOut();
  expect([await comesBack(), participant()]).toEqual(['door', undefined]);
});

test('a signed-in person does not become another one by a link', async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  const { phone, ann, pairs, participant } = await setUp();
  phone.person.account.recall({ pubkey: publicKeyOf(newSecretKey()), method: 'bunker' });
  await pairs();
  expect(participant()).toBeUndefined();
  expect(phone.stage.shown?.phase).toMatchObject({ at: 'failed', isFinal: true });

  phone.person.account.recall({ pubkey: ann, method: 'bunker' });
  await pairs();
  expect(participant()).toBe(ann);
});

test('a visitor speaks for another person only by a link that this person made', async () => {
  const { phone, ann, roomId, pairs, comesBack, participant } = await setUp();
  const asked = vi.spyOn(phone.page.dialogs, 'confirmInRoom').mockResolvedValue(false);
  await pairs();
  const question = { title: 'Did you make this link yourself?', message: expect.not.stringContaining('until now') };
  expect(asked).toHaveBeenCalledExactlyOnceWith(phone.stage.shown, expect.objectContaining(question));
  // the room is open to them as to anybody else
  expect(phone.stage.shown?.phase).toEqual({ at: 'door', problem: null });
  if (phone.stage.shown) await phone.ways.join(phone.stage.shown, { byNameAlone: false });
  const visitor = participant();
  expect([undefined, ann]).not.toContain(visitor);

  await pairs();
  const known = { message: expect.stringContaining('Until now you have been somebody else in this room.') };
  expect(asked).toHaveBeenLastCalledWith(expect.anything(), expect.objectContaining(known));
  expect([await comesBack(), participant()]).toEqual(['joined', visitor]);

  asked.mockResolvedValue(true);
  await pairs();
  expect(participant()).toBe(ann);
  asked.mockClear();
  await pairs();
  expect([participant(), asked.mock.calls, loadSavedRoom(phone.records, roomId)?.joinedAs]).toEqual([ann, [], ann]);
});

test('a paired device calls its person as the room does, and not as a guest on it', async () => {
  const { clock, desk, phone, pairs, comesBack } = await setUp();
  savePersonName(phone.records, null, 'Shadow');
  await pairs();
  const room = phone.room();
  const ann = { participant: room.session.participant };
  const called = () =>
    desk
      .room()
      .session.participants()
      .find(({ participant }) => participant === ann.participant)?.name;
  expect(called()).toBeNull();
  const said = { seenPeople: () => [{ ...ann, name: 'Ann' }] };
  followOwnName({ ...room, session: { ...room.session, ...said } } as typeof room);
  await clock.pass(3000);
  expect(called()).toBe('Ann');
  await comesBack();
  await clock.pass(3000);
  expect([called(), personName(phone.records, null)]).toEqual(['Ann', 'Shadow']);
});

test('a paired device is heard as its person again after a guest could not go in there by name alone', async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  const { clock, desk, phone, ann, roomId, pairs } = await setUp();
  await pairs();
  leaveSavedRoom(phone.records, roomId);
  phone.stage.show(null);
  await clock.pass(3000);
  phone.ways.openSaved(roomId);
  await clock.pass(3000);
  const atDoor = phone.stage.shown;
  if (!atDoor) throw new Error('The room is not on screen.');
  vi.spyOn(phone.page.archives, 'of').mockImplementationOnce(() => {
    throw new Error('The disk does not answer.');
  });
  await phone.ways.join(atDoor, { byNameAlone: true });
  expect(atDoor.phase.at).toBe('door');
  await phone.ways.join(atDoor, { byNameAlone: false });
  await clock.pass(3000);
  const people = desk.room().session.participants();
  expect(people.map(({ participant }) => participant)).toContain(ann);
});

test('members cannot tell by the device that a guest has paired it with another one since', async () => {
  const { clock, phone, ann, link, pairs, participant } = await setUp();
  phone.ways.open(link);
  await clock.pass(3000);
  if (phone.stage.shown?.phase.at === 'door') await phone.ways.join(phone.stage.shown, { byNameAlone: true });
  await clock.pass(3000);
  const { device: guest } = phone.room().session;
  expect(participant()).not.toBe(ann);
  phone.stage.show(null);
  await clock.pass(3000);
  await pairs();
  expect([participant(), phone.room().session.device === guest]).toEqual([ann, false]);
});
