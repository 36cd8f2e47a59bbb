import { expect, test, vi } from 'vitest';
import { createRoomInvitation } from '../../../../lib/room/invitations/invitation.ts';
import { encodeRoomLink } from '../../../../lib/room/links/room-link.ts';
import type { Question } from '../../../../lib/ui/action-dialog.tsx';
import type { Account } from '../../account/account-context.ts';
import { createAccountContext } from '../../account/account-context.ts';
import { writeRoomEpochRecord } from '../../records/epoch-records.ts';
import { writeInvitationOwner } from '../../records/kept-admissions.ts';
import { personInMemory } from '../../records/records-fixture.ts';
import { rememberRoom } from '../../records/saved-rooms.ts';
import { createForgetFlow } from './forget-flow.ts';

const [ANN, BEN, DAN] = ['a', 'b', 'd'].map((letter) => letter.repeat(64)) as [string, string, string];
const CHOIR = { roomId: 'c'.repeat(64), title: 'Choir' };

function setUp({ remembered = true, followed = true, isAtHome = false } = {}) {
  const account = createAccountContext({
    read: () => (remembered ? { pubkey: ANN, method: 'bunker' } : null),
    write() {},
    forget() {},
  });
  const asked: Question[] = [];
  const dialogs = {
    confirmInRoom: vi.fn(async (_owner, question: Question) => asked.push(question) > 0),
    chooseAction: vi.fn(async (question: Question) => {
      asked.push(question);
      return 'confirm' as const;
    }),
  };
  const rooms = { isOnAccount: () => followed, forget: vi.fn() };
  const signIn = vi.fn(async () => {
    await account.replace({ pubkey: ANN, method: 'bunker' } as Account);
    return account.current;
  });
  const say = vi.fn();
  const records = personInMemory();
  const ownRoutes = { holder: vi.fn(() => (isAtHome ? ANN : null)), release: vi.fn(async () => {}) };
  const forget = createForgetFlow({ person: { account, signIn, records }, dialogs, rooms, ownRoutes, say });
  const titles = () => asked.map(({ title }) => title);
  return { account, records, ownRoutes, asked, titles, dialogs, rooms, signIn, say, forget };
}

test('a room is forgotten on all devices while the person is signed in, else on this one', async () => {
  const guest = setUp({ remembered: false, followed: false });
  guest.forget(CHOIR);
  await expect.poll(() => guest.rooms.forget).toHaveBeenCalledExactlyOnceWith(CHOIR.roomId);
  expect(guest.asked[0]).toMatchObject({
    title: 'Forget Choir?',
    message: expect.stringMatching('Remove it on this device.'),
  });

  const ann = setUp();
  await ann.signIn();
  ann.dialogs.confirmInRoom.mockResolvedValueOnce(false);
  ann.forget(CHOIR);
  ann.forget(CHOIR);
  await expect.poll(() => ann.rooms.forget).toHaveBeenCalledOnce();
  expect(ann.asked[0]?.message).toMatch('Remove it from your Nostr room bookmarks on all devices.');
});

test('a room that goes over a relay of the person’s own is not forgotten before its route is withdrawn', async () => {
  const { forget, asked, say, rooms, ownRoutes } = setUp({ isAtHome: true });
  forget(CHOIR);
  const text = 'Withdraw this room’s Yarnel permissions before forgetting it.';
  await expect.poll(() => say.mock.calls).toEqual([[{ kind: 'problem', text }]]);
  expect([asked, rooms.forget.mock.calls]).toEqual([[], []]);

  // once the room is over, the person cannot open it for that any more
  ownRoutes.holder.mockReturnValue(null);
  forget(CHOIR);
  await expect.poll(() => rooms.forget).toHaveBeenCalledOnce();
  expect(ownRoutes.release).toHaveBeenCalledExactlyOnceWith(CHOIR.roomId);
});

test('without the signer, the person may reconnect it first, or forget the room here only', async () => {
  const ann = setUp();
  ann.forget(CHOIR);
  await expect.poll(() => ann.rooms.forget).toHaveBeenCalledOnce();
  expect(ann.titles()).toEqual(['Reconnect before forgetting Choir?', 'Forget Choir?']);
  expect(ann.asked[0]?.message).toMatch(/account \(npub1.*\), and your bunker is not connected in this tab\./);

  const here = setUp();
  here.dialogs.chooseAction.mockResolvedValueOnce('alternative' as never);
  here.forget(CHOIR);
  await expect.poll(() => here.rooms.forget).toHaveBeenCalledOnce();
  expect(here.signIn).not.toHaveBeenCalled();

  const other = setUp();
  other.signIn.mockImplementationOnce(async () => {
    other.rooms.isOnAccount = () => false;
    return {} as Account;
  });
  other.forget(CHOIR);
  await expect.poll(() => other.say).toHaveBeenCalledOnce();
  expect(other.say.mock.lastCall?.[0].text).toMatch('Nothing was forgotten.');
  expect(other.rooms.forget).not.toHaveBeenCalled();
});

const CLOSES = 'nobody can be let in any more, not even you';
const NEEDS_MEMBER = 'another member has to be there';

test.each([
  { who: 'the keeper of a room that opens by hand', isKeeper: true, persistent: false, told: CLOSES },
  { who: 'another member of it', isKeeper: false, persistent: false, told: null },
  { who: 'the keeper of a room that stays open', isKeeper: true, persistent: true, told: null },
  { who: 'its keeper, alone after a removal', isKeeper: true, persistent: true, members: [ANN], told: CLOSES },
  { who: 'its keeper after a removal', isKeeper: true, persistent: true, members: [ANN, BEN], told: NEEDS_MEMBER },
  { who: 'another member after a removal', isKeeper: false, persistent: true, members: [ANN, BEN], told: NEEDS_MEMBER },
])('$who is told about the way back: $told', async ({ isKeeper, persistent, members, told }) => {
  const { records, forget, asked } = setUp({ followed: false });
  const { invitation, inviterSk } = createRoomInvitation(persistent);
  const link = encodeRoomLink('https://rooms.example/j/', { invitation, relays: [], iceUrls: [] });
  rememberRoom(records, { roomId: CHOIR.roomId, link, openedAt: 1 });
  const owner = { roomSecret: new Uint8Array(32).fill(5), inviterSk };
  if (isKeeper) writeInvitationOwner(records, invitation, owner, 1);
  const secret = new Uint8Array(32).fill(6);
  if (members) {
    writeRoomEpochRecord(records, CHOIR.roomId, { epoch: 1, secret, past: [], removed: [DAN], members }, 1);
  }
  forget(CHOIR);
  await expect.poll(() => asked).toHaveLength(1);
  const message = asked[0]?.message ?? '';
  expect([CLOSES, NEEDS_MEMBER].filter((note) => message.includes(note))).toEqual(told ? [told] : []);
});
