import { expect, test, vi } from 'vitest';
import type { Question } from '../../../../lib/ui/action-dialog.tsx';
import type { Account } from '../../account/account-context.ts';
import { createAccountContext } from '../../account/account-context.ts';
import { createForgetFlow } from './forget-flow.ts';

const ANN = 'a'.repeat(64);
const CHOIR = { roomId: 'c'.repeat(64), title: 'Choir' };

function setUp({ remembered = true, followed = true } = {}) {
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
  const forget = createForgetFlow({ person: { account, signIn }, dialogs, rooms, say });
  const titles = () => asked.map(({ title }) => title);
  return { account, asked, titles, dialogs, rooms, signIn, say, forget };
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
