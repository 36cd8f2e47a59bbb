import { beforeEach, expect, test, vi } from 'vitest';
import { newSecretKey, publicKeyOf } from '../../../../lib/crypto/nostr-keys.ts';
import { nowSeconds } from '../../../../lib/flow/clock.ts';
import type { RoomPolicy } from '../../../../lib/room/access/room-policy.ts';
import { extendDelegation } from '../../../../lib/room/invitations/delegation.ts';
import { encodePersistentInvitation } from '../../../../lib/room/invitations/group-invitation.ts';
import {
  createRoomInvitation,
  type RoomInvitation,
  roomInvitation,
} from '../../../../lib/room/invitations/invitation.ts';
import { deriveInvitationId } from '../../../../lib/room/invitations/invitation-keys.ts';
import { encodeInvitationRetirement } from '../../../../lib/room/invitations/retirement.ts';
import { encodeRoomLink } from '../../../../lib/room/links/room-link.ts';
import { deriveRoom, generateRoomSecret } from '../../../../lib/room/room-keys.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { createMemoryRelay } from '../../../../testing/memory-relay.ts';
import { keepGuestInChat, participantKey } from '../../records/participant-key.ts';
import { isRoomOver, listRoomRecords, loadSavedRoom } from '../../records/saved-room.ts';
import type { AskToJoin, PersonalLink } from '../asking/ask-to-join.ts';
import { openWindow } from '../ways-in-fixture.ts';

type Way = { readonly invitation: RoomInvitation; readonly inviterSk: Uint8Array };
type Terms = { readonly epoch?: number; readonly endsAt?: number; readonly destruct?: boolean };
type Written = { readonly invitation: RoomInvitation } | { readonly secret: Uint8Array };

beforeEach(() => void vi.spyOn(console, 'error').mockReturnValue());

const linkOf = (way: Written, policy: RoomPolicy | null = null, relays = ['wss://a.example']) =>
  encodeRoomLink('https://rooms.example/j/', { ...way, policy, relays, iceUrls: [] });

/** Whoever holds a link writes another one with its bearer. */
function change({ bearer }: RoomInvitation, persistent: boolean): Way {
  const inviterSk = newSecretKey();
  return { invitation: roomInvitation(bearer, publicKeyOf(inviterSk), persistent), inviterSk };
}

function setUp() {
  const clock = createFakeClock();
  const relay = createMemoryRelay();
  const hosts = new Map<string, () => object>();
  const askToJoin = vi.fn(async (_attempt: unknown, { invitation }: PersonalLink) => {
    const letIn = hosts.get(invitation.inviter);
    if (!letIn) throw new Error('Nobody answers.');
    return letIn();
  });
  const ann = openWindow({ clock, relay }, { askToJoin: askToJoin as unknown as AskToJoin });

  return {
    clock,
    relay,
    ann,
    askToJoin,
    /** Whoever made the invitation lets people into a room by it, and says this of it. */
    async leads({ invitation, inviterSk }: Way, secret: Uint8Array, { epoch = 0, ...terms }: Terms = {}) {
      const now = nowSeconds(clock);
      if (invitation.persistent) {
        const event = encodePersistentInvitation({ invitation, inviterSk, secret, now, ...terms });
        await relay.connect().publish(event);
      }
      const delegateSk = newSecretKey();
      const link = { invitation: deriveInvitationId(invitation), room: deriveRoom(secret).roomId };
      const chain = extendDelegation([], { ...link, delegate: publicKeyOf(delegateSk) }, inviterSk, now);
      hosts.set(invitation.inviter, () => ({ secret: secret.slice(), epoch, delegate: { delegateSk, chain } }));
    },
    async opens(link: string) {
      ann.stage.show(null);
      ann.ways.open(link);
      await clock.pass(3000);
      return ann.stage.shown;
    },
  };
}

test.each([true, false])('a changed link does not block the way into the room (group link: %s)', async (isGroup) => {
  const { leads, opens, askToJoin } = setUp();
  const real = createRoomInvitation();
  const changed = change(real.invitation, isGroup);
  const [choir, trap] = [generateRoomSecret(), generateRoomSecret()];
  await leads(real, choir);
  await leads(changed, trap);
  const way = [changed, real, changed, real];
  const found: unknown[] = [];
  for (const { invitation } of way) found.push((await opens(linkOf({ invitation })))?.access?.roomId);
  expect(found).toEqual([trap, choir, trap, choir].map((secret) => deriveRoom(secret).roomId));
  expect(askToJoin, 'each way in is asked for once').toHaveBeenCalledTimes(isGroup ? 1 : 2);
});

test.each([true, false])('a link to relays of another computer says so at once (group link: %s)', async (isGroup) => {
  const { ann, askToJoin } = setUp();
  const { invitation } = createRoomInvitation(isGroup);
  const pool = vi.spyOn(ann.page.relays, 'pool');
  ann.ways.open(linkOf({ invitation }, null, ['wss://127.0.0.1:4869/', 'wss://relay.example:4869/']));
  const problem = expect.stringMatching('^Only windows on the computer that made this link');
  await expect.poll(() => ann.stage.shown?.phase).toEqual({ at: 'failed', problem, isFinal: true });
  expect(pool).not.toHaveBeenCalled();
  expect(askToJoin).not.toHaveBeenCalled();
});

test('a link is the same whatever host it names: the room stays open, and is saved once', async () => {
  const { ann, leads, opens } = setUp();
  const way = createRoomInvitation(true);
  await leads(way, generateRoomSecret());
  const link = linkOf(way);
  const room = await opens(link);
  ann.ways.open(link.replace('rooms.example', 'chat.example.org'));
  expect(ann.stage.shown).toBe(room);
  expect(listRoomRecords(ann.records).map((saved) => saved.link)).toEqual([link]);
});

test('a person who makes themselves keeper of a room that had none deletes it on no other device', async () => {
  const { clock, relay, ann, leads, opens } = setUp();
  const secret = generateRoomSecret();
  const { roomId } = deriveRoom(secret);
  const destructs = vi.fn();
  ann.page.destructs.add(destructs);
  await opens(linkOf({ secret }));
  const keeper = createRoomInvitation(true);
  const { invitation } = keeper;
  await leads(keeper, secret, { endsAt: nowSeconds(clock) + 70, destruct: true });
  await clock.pass(80_000);
  expect((await opens(linkOf({ invitation })))?.access).toMatchObject({ roomId, endsAt: null, destruct: false });

  const terms = { ended: true, destruct: true, now: nowSeconds(clock) };
  await relay.connect().publish(encodeInvitationRetirement({ ...keeper, ...terms }));
  for (const name of ann.records.keys()) if (name.startsWith('quendle.admission')) ann.records.remove(name);
  await opens(linkOf({ invitation }));
  const saved = loadSavedRoom(ann.records, roomId);
  expect([saved && isRoomOver(saved, nowSeconds(clock)), saved?.destruct]).toEqual([true, undefined]);
  expect(destructs).not.toHaveBeenCalled();
});

const [BEN, CLEO] = ['b'.repeat(64), 'c'.repeat(64)] as const;
const policy = { tier: 'open', members: [BEN, CLEO] } as const;

test('no link changes who may be in a room that this device knows', async () => {
  const { ann, leads, opens } = setUp();
  ann.person.account.recall({ pubkey: BEN, method: 'bunker' });
  const real = createRoomInvitation();
  const { invitation } = real;
  await leads(real, generateRoomSecret());
  await opens(linkOf({ invitation }, policy));
  expect((await opens(linkOf({ invitation })))?.phase).toMatchObject({ at: 'failed', isFinal: true });
  expect((await opens(linkOf({ invitation }, policy)))?.access?.policy).toEqual(policy);
});

test('a link to other people’s chat leaves nothing here, unless it adds this device to one of them', async () => {
  const { ann, leads, opens } = setUp();
  const real = createRoomInvitation(true);
  const { invitation } = real;
  const secret = generateRoomSecret();
  const { roomId } = deriveRoom(secret);
  await leads(real, secret);
  const isKept = () => ann.records.keys().some((name) => name.includes(roomId));
  const problem = expect.stringContaining('Only the people of this chat can open it.');
  expect((await opens(linkOf({ invitation }, policy)))?.phase).toEqual({ at: 'failed', isFinal: true, problem });
  expect(isKept()).toBe(false);

  const pairing = { pairingCode: generateRoomSecret(), pairingPerson: BEN };
  const room = { invitation, policy, relays: ['wss://a.example'], iceUrls: [] };
  expect((await opens(encodeRoomLink('https://rooms.example/j/', { ...room, ...pairing })))?.access).toMatchObject({
    roomId,
  });
});

test('a sender learns by no link that a person with an account was a certain guest before', async () => {
  const { ann, clock, leads, opens } = setUp();
  const guest = publicKeyOf(participantKey(ann.records, null, nowSeconds(clock)));
  ann.person.account.recall({ pubkey: BEN, method: 'bunker' });
  const secret = generateRoomSecret();
  const real = createRoomInvitation(true);
  await leads(real, secret);
  const link = linkOf(real, { tier: 'open', members: [guest, CLEO] });
  expect((await opens(link))?.phase.at).toBe('failed');

  // a member has offered it to the guest in a room where both were
  keepGuestInChat(ann.records, 'a0'.repeat(32), { roomId: deriveRoom(secret).roomId, name: 'Ann' });
  expect((await opens(link))?.joined?.session.participant).toBe(guest);
});

test('a link by a removed member keeps no member from writing', async () => {
  const { clock, leads, opens } = setUp();
  const secret = generateRoomSecret();
  const authority = publicKeyOf(newSecretKey());
  const byMember = () => {
    const { invitation, inviterSk } = createRoomInvitation();
    return { invitation: { ...invitation, authority }, inviterSk };
  };
  const [own, theirs] = [byMember(), byMember()];
  await leads(own, secret);
  await leads(theirs, secret, { epoch: 9999 });
  await opens(linkOf(own));
  const { chat } = (await opens(linkOf(theirs)))?.joined?.session ?? {};
  for (const work of [chat?.send('Hello'), clock.pass(3000)]) await work;
  expect(chat?.messages().map(({ text }) => text)).toEqual(['Hello']);
});

test('a member who follows a link to another owner of their room is told what that means', async () => {
  const { leads, opens, askToJoin } = setUp();
  const real = createRoomInvitation();
  const secret = generateRoomSecret();
  await leads(real, secret);
  await opens(linkOf(real));
  const { invitation } = createRoomInvitation();
  const link = linkOf({ invitation: { ...invitation, ownerApprovedRoom: deriveRoom(secret).roomId } });
  await opens(link);
  expect(askToJoin.mock.lastCall?.[1]).toMatchObject({ newOwner: true });
});
