import { expect, test, vi } from 'vitest';
import { createKeeperJournal } from '../../../testing/keeper-journal.ts';
import { toBase64url, utf8 } from '../../crypto/bytes.ts';
import { nowSeconds } from '../../flow/clock.ts';
import type { Transport } from '../../nostr/transport.ts';
import { generateDeviceKeys } from '../../room/credentials/local-identity.ts';
import { type RoomInvitation, roomInvitation } from '../../room/invitations/invitation.ts';
import { deriveInvitationId } from '../../room/invitations/invitation-keys.ts';
import { createLiveAdmissions } from '../../room/invitations/live-admission.ts';
import { answerLive } from '../../room/invitations/live-owner-fixture.ts';
import { encodeInvitationRetirement } from '../../room/invitations/retirement.ts';
import { KINDS } from '../../room/kinds.ts';
import { encodeRoomLink } from '../../room/links/room-link.ts';
import type { RoomTransport } from '../agent/join-room.ts';
import { type KeeperState, newKeeperState } from '../keeper/keeper-state.ts';
import { createPerson } from '../person-fixture.ts';
import { authority, authoritySk, createWorld, roomId, secret, type World } from '../session-fixture.ts';
import { type JoinLiveNeeds, joinLive } from './join-live.ts';
import { keepLiveRoom, type LiveKeeperNeeds } from './live-keeper.ts';

vi.mock('../../crypto/nostr-keys.ts', () => import('../../../testing/quick-crypto.ts'));
vi.mock('../../crypto/nip44.ts', () => import('../../../testing/quick-crypto.ts'));

const RELAY = 'wss://a.example/';

async function inTime<Result>({ clock }: World, work: Promise<Result>): Promise<Result> {
  work.catch(() => {});
  await clock.pass(20_000);
  return work;
}

function createRoom(world = createWorld()) {
  const { clock, relay } = world;
  const state = { ...newKeeperState(nowSeconds(clock), undefined, false), secret, inviterSk: authoritySk };
  const journal = createKeeperJournal(state, [RELAY]);
  const invitation = roomInvitation(state.bearer, authority, true);
  const keep = (needs: Partial<LiveKeeperNeeds> = {}) =>
    inTime(
      world,
      keepLiveRoom({
        journal,
        openTransport: () => relay.connect(),
        clock,
        random: () => 0,
        name: 'Kim',
        link: { base: 'https://rooms.example/j/' },
        ...needs,
      }),
    );
  return { world, state, journal, invitation, keep };
}

/** Admits everybody who asks while the room is kept, as its owner's program would. */
const answering = ({ relay, clock }: World, invitation: RoomInvitation, epoch: number) => ({
  host() {
    const line = relay.connect();
    const own = { kinds: [KINDS.INVITATION_REQUEST], '#d': [deriveInvitationId(invitation)] };
    const now = () => nowSeconds(clock);
    const close = line.subscribe([own], (request) => {
      const owner = { invitation, inviterSk: authoritySk, secret, now: now() };
      void line.publish(answerLive(request, owner, { body: { epoch } }));
    });
    return { close };
  },
});

function joinBy(world: World, link: string, invitation: RoomInvitation, needs: Partial<JoinLiveNeeds> = {}) {
  const { clock, relay } = world;
  const { inviter } = invitation;
  const fields = { v: 1, room: roomId, invitation: deriveInvitationId(invitation), inviter };
  return inTime(
    world,
    joinLive({
      link,
      descriptor: toBase64url(utf8(JSON.stringify(fields))),
      deviceSk: generateDeviceKeys().secretKey,
      requestAdmission: createLiveAdmissions(clock),
      openTransport: () => relay.connect() as Transport as RoomTransport,
      clock,
      random: () => 0,
      name: 'Scribe',
      ...needs,
    }),
  );
}

test('a guest whom the owner admits while online enters the room at its present epoch', async () => {
  const { world, invitation, keep } = createRoom();
  const kim = await keep({ liveAdmission: answering(world, invitation, 1) });
  await inTime(world, kim.room.session.rekey({ scheduled: true }));

  const joined = await joinBy(world, kim.room.url, invitation);
  expect(joined.session.epoch).toBe(1);
  await joined.session.chat.send('Here I am');
  await world.clock.pass(1000);
  expect(kim.room.session.chat.messages().map(({ text }) => text)).toEqual(['Here I am']);

  await inTime(world, kim.retireInvitation());
  const late = expect(joinBy(world, kim.room.url, invitation)).rejects.toThrow('live admission timed out');
  await world.clock.pass(90_000);
  await late;
  await joined.leave();
  await inTime(world, kim.leave());
});

test('a retired link, or a cancelled request, ends the entry', async () => {
  const { world, invitation, keep } = createRoom();
  const kim = await keep();
  const asked = joinBy(world, kim.room.url, invitation);
  const notice = encodeInvitationRetirement({ invitation, inviterSk: authoritySk, now: nowSeconds(world.clock) });
  await world.relay.connect().publish(notice);
  await expect(asked).rejects.toThrow('this room invitation has been retired');
  const signal = AbortSignal.abort();
  await expect(joinBy(world, kim.room.url, invitation, { signal })).rejects.toThrow('cancelled or retired');
  const descriptor = toBase64url(utf8('{}'));
  await expect(joinBy(world, kim.room.url, invitation, { descriptor })).rejects.toThrow('does not match');
  const policy = { tier: 'open', quiet: true, members: [authority, generateDeviceKeys().pubkey] } as const;
  const quiet = encodeRoomLink('https://rooms.example/j/', { invitation, policy, relays: [RELAY], iceUrls: [] });
  await expect(joinBy(world, quiet, invitation)).rejects.toThrow('this is a quiet room');
  await inTime(world, kim.leave());
});

test('a rekey that was not sent before the program stopped is sent by the next run', async () => {
  const { world, journal, keep } = createRoom();
  const [ada, ben] = [createPerson(world, 'Ada'), createPerson(world, 'Ben')];
  for (const person of [ada, ben]) await person.comes();
  const warned = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const openTransport = () => {
    throw new Error('no relay can be dialled');
  };
  await expect(keep({ openTransport })).rejects.toThrow('no relay can be dialled');
  const first = await keep();
  await expect(keep()).rejects.toThrow('live keeper already belongs to a room agent');

  journal.lost = true;
  await expect(inTime(world, first.room.remove(ben.pubkey))).rejects.toThrow('live keeper handoff is pending');
  expect([ada.epoch, journal.status]).toEqual([0, 'pending']);
  await expect(keep()).rejects.toThrow('live keeper recovery is pending');

  journal.lost = false;
  const second = await keep();
  const { kept } = journal.snapshot() as KeeperState;
  expect([ada.epoch, second.room.session.epoch, kept?.epoch, kept?.removed]).toEqual([1, 1, 1, [ben.pubkey]]);
  expect(ben.told.removed).toHaveBeenCalledOnce();
  await ada.says('Is anybody there?');
  expect(second.room.session.chat.messages().map(({ text }) => text)).toEqual(['Is anybody there?']);

  await inTime(world, second.closeRoom());
  expect(ada.told.closed).toHaveBeenCalledOnce();
  expect(journal.snapshot().closed).toBe(true);
  warned.mockRestore();
});

test('a journal that cannot store a change ends the program’s work', async () => {
  const { world, journal, keep } = createRoom();
  const warned = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const kim = await keep();
  journal.checkpoint = () => Promise.reject(new Error('the disk is full'));
  kim.room.list(['design']);
  await world.clock.pass(5000);
  expect(() => kim.room.session.channel('design')).toThrow('join the room');
  warned.mockRestore();
});
