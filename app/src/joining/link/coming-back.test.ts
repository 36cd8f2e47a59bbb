import { beforeEach, expect, test, vi } from 'vitest';
import { newSecretKey, publicKeyOf } from '../../../../lib/crypto/nostr-keys.ts';
import { nowSeconds } from '../../../../lib/flow/clock.ts';
import { createDeviceCredential } from '../../../../lib/room/credentials/device-credential.ts';
import { localIdentity } from '../../../../lib/room/credentials/local-identity.ts';
import { extendDelegation } from '../../../../lib/room/invitations/delegation.ts';
import type { DelegatedAdmission } from '../../../../lib/room/invitations/grant.ts';
import { createRoomInvitation, type RoomInvitation } from '../../../../lib/room/invitations/invitation.ts';
import { deriveInvitationId } from '../../../../lib/room/invitations/invitation-keys.ts';
import { RetiredInvitationError } from '../../../../lib/room/invitations/retirement.ts';
import { encodeRoomLink } from '../../../../lib/room/links/room-link.ts';
import { deriveRoom, generateRoomSecret } from '../../../../lib/room/room-keys.ts';
import { createMemoryStore } from '../../../../lib/storage/memory-store.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { createMemoryArchive } from '../../../../testing/memory-archive.ts';
import { createMemoryRelay } from '../../../../testing/memory-relay.ts';
import { keepPairedCredential } from '../../records/device-records.ts';
import { forgetSavedRoom, markRoomJoined, setRoomKept } from '../../records/saved-rooms.ts';
import type { AskToJoin } from '../asking/ask-to-join.ts';
import { AdmissionCancelledError } from '../asking/join-request-model.ts';
import { openWindow } from '../ways-in-fixture.ts';

const HOUR = 60 * 60 * 1000;
const [ANN, BEN] = ['a'.repeat(64), 'b'.repeat(64)] as const;

beforeEach(() => void vi.spyOn(console, 'error').mockReturnValue());

const linkOf = (invitation: RoomInvitation) =>
  encodeRoomLink('https://rooms.example/j/', { invitation, relays: ['wss://a.example'], iceUrls: [] });

/** A room into which somebody has to let everybody who comes with its link. */
function createRoom(authority?: string) {
  const { invitation, inviterSk } = createRoomInvitation();
  const secret = generateRoomSecret();
  const { roomId } = deriveRoom(secret);
  return {
    roomId,
    inviter: invitation.inviter,
    link: linkOf({ ...invitation, ...(authority !== undefined && { authority }) }),
    letsIn(now: number): DelegatedAdmission {
      const delegateSk = newSecretKey();
      const terms = { invitation: deriveInvitationId(invitation), room: roomId, delegate: publicKeyOf(delegateSk) };
      return { secret, epoch: 0, delegate: { delegateSk, chain: extendDelegation([], terms, inviterSk, now) } };
    },
  };
}

function setUp() {
  const clock = createFakeClock();
  const relay = createMemoryRelay();
  const device = createMemoryStore();
  const archive = createMemoryArchive();

  function start(persona = ANN, tab = createMemoryStore()) {
    const askToJoin = vi.fn<() => Promise<DelegatedAdmission>>();
    const asks = { askToJoin: askToJoin as unknown as AskToJoin };
    const window = openWindow({ clock, relay }, { device, tab, persona, archive, ...asks });
    return {
      ...window,
      askToJoin,
      /** Gives the room that opens, and whether somebody has to let the person in; `room` does when it is given. */
      async opens(link: string, room?: ReturnType<typeof createRoom>) {
        window.stage.show(null);
        askToJoin.mockReset();
        if (room) askToJoin.mockResolvedValue(room.letsIn(nowSeconds(clock)));
        else askToJoin.mockRejectedValue(new Error('Nobody answers.'));
        window.ways.open(link);
        await clock.pass(3000);
        const { access, phase } = window.stage.shown ?? {};
        const isReading = phase?.at === 'saved' && phase.goOn === 'asking';
        return { roomId: access?.roomId, asks: isReading || askToJoin.mock.calls.length > 0 };
      },
    };
  }
  return { clock, relay, device, start };
}

test.each([
  ['nobody chose', undefined, { halfADay: false, aDay: true }],
  ['the person keeps the room', true, { halfADay: false, aDay: false }],
  ['the person does not keep it', false, { halfADay: true, aDay: true }],
] as const)('who has to be let in again later, when %s', async (_, keep, asks) => {
  const { clock, start } = setUp();
  const choir = createRoom();
  const morning = start();
  expect(await morning.opens(choir.link, choir)).toEqual({ roomId: choir.roomId, asks: true });
  if (keep !== undefined) setRoomKept(morning.records, choir.roomId, keep);

  await clock.sleep(11 * HOUR);
  expect((await start().opens(choir.link)).asks).toBe(asks.halfADay);
  await clock.sleep(11 * HOUR);
  expect((await start().opens(choir.link)).asks).toBe(asks.aDay);
  // the window was open all the while
  expect(await morning.opens(choir.link)).toEqual({ roomId: choir.roomId, asks: false });
});

test('a member who has to be let in again reads what this device has kept, also when the link has been replaced', async () => {
  const { clock, start } = setUp();
  const choir = createRoom();
  const morning = start();
  await morning.opens(choir.link, choir);
  await morning.room().session.chat.send('Bring the score');
  await clock.pass(1000);
  morning.stage.show(null);
  await clock.sleep(13 * HOUR);

  const evening = start();
  const reads = () => {
    const phase = evening.stage.shown?.phase;
    return phase?.at === 'saved' ? [phase.chat.messages().map(({ text }) => text), phase.goOn, phase.note] : phase;
  };
  const said = ['Bring the score'];
  await evening.opens(choir.link);
  expect(reads()).toEqual([said, 'asking', expect.stringMatching(/^Showing saved messages\. Last/)]);
  expect(evening.askToJoin, 'the door would hide the messages').not.toHaveBeenCalled();
  if (evening.stage.shown) await evening.ways.retry(evening.stage.shown);
  expect(reads()).toEqual([said, 'asking', expect.stringMatching(/^Nobody answers\. Showing saved messages\. Last/)]);
  let giveUp = (_: Error) => {};
  evening.askToJoin.mockReturnValue(
    new Promise((_, reject) => {
      giveUp = reject;
    }),
  );
  const again = evening.stage.shown && evening.ways.retry(evening.stage.shown);
  await clock.pass(0);
  expect(reads()).toEqual([said, 'asking', expect.stringMatching(/^Showing saved messages\./)]);
  giveUp(new AdmissionCancelledError(true));
  await again;
  expect(reads()).toEqual([said, 'asking', expect.stringMatching(/^Showing saved messages\./)]);

  evening.askToJoin.mockRejectedValue(new RetiredInvitationError({ ended: false, destruct: false }));
  if (evening.stage.shown) await evening.ways.retry(evening.stage.shown);
  expect(reads()).toEqual([said, null, expect.stringContaining('Ask somebody in the room for the new one.')]);

  // who gives up at the door of a room that is new to them leaves it
  evening.askToJoin.mockRejectedValue(new AdmissionCancelledError(false));
  evening.ways.open(createRoom().link);
  await clock.pass(1000);
  expect(evening.stage.shown).toBeNull();
  const ben = start(BEN);
  await ben.opens(choir.link);
  expect(ben.stage.shown?.phase.at).toBe('failed');
});

test('another persona in the window has to be let in, and so has a person who forgot the room', async () => {
  const { clock, device, start } = setUp();
  const choir = createRoom();
  const tab = createMemoryStore();
  const [ann, ben] = [start(ANN, tab), start(BEN, tab)];
  await ann.opens(choir.link, choir);
  await clock.sleep(13 * HOUR);
  expect([(await ben.opens(choir.link)).asks, (await ann.opens(choir.link)).asks]).toEqual([true, false]);
  expect(device.keys().join()).not.toContain('quendle.admission.v1.');
  forgetSavedRoom(ann.records, choir.roomId);
  expect((await ann.opens(choir.link)).asks).toBe(true);
});

test('a member comes back by a fresh link without being let in, and a link to another room does not pass for it by naming the keeper', async () => {
  const { start } = setUp();
  const choir = createRoom();
  const ann = start();
  const trap = createRoom(choir.inviter);
  expect(await ann.opens(trap.link, trap)).toEqual({ roomId: trap.roomId, asks: true });
  expect(await ann.opens(choir.link, choir)).toEqual({ roomId: choir.roomId, asks: true });
  expect(await ann.opens(createRoom(choir.inviter).link)).toEqual({ roomId: choir.roomId, asks: false });
  expect(ann.stage.shown?.link, 'it is the room of the list').toBe(choir.link);
});

test('a person reads the next day what a phone has kept that they had added for half a day to a room that asks', async () => {
  const { clock, start } = setUp();
  const choir = createRoom();
  const phone = start();
  await phone.opens(choir.link, choir);
  const { session } = phone.room();
  const now = nowSeconds(clock);
  const identity = localIdentity(newSecretKey());
  const terms = { identity, devicePubkey: session.device, roomId: choir.roomId, expiresAt: now + 12 * 60 * 60, now };
  keepPairedCredential(phone.records, choir.roomId, await createDeviceCredential(terms));
  markRoomJoined(phone.records, choir.roomId, now, identity.pubkey);
  phone.stage.show(null);
  await clock.sleep(13 * HOUR);

  const nextDay = start();
  await nextDay.opens(choir.link);
  expect(nextDay.stage.shown?.phase).toMatchObject({ at: 'saved', goOn: 'asking', participant: identity.pubkey });
});
