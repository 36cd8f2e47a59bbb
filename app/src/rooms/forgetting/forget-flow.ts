import { wipe } from '../../../../lib/crypto/bytes.ts';
import { readLink } from '../../../../lib/home-node/any-link.ts';
import type { DialogQueue } from '../../../../lib/ui/dialog-queue.ts';
import type { SessionMethod } from '../../../../obrin-login/src/login-types.ts';
import type { Person } from '../../account/person.ts';
import { shortNpub } from '../../account/short-npub.ts';
import { keeperKey } from '../../joining/link/keeper-key.ts';
import { loadKnownRoom } from '../../records/saved-room.ts';
import type { PersonStore } from '../../records/stores.ts';
import type { Status } from '../../shell/status-line.ts';
import type { RoomRow } from '../list/room-list-model.ts';
import type { PersonsRooms } from '../of-account/follow-account.ts';
import { type OwnRoutes, WITHDRAW_FIRST } from '../own-routes.ts';

export type ForgetFlowNeeds = {
  readonly person: Pick<Person, 'account' | 'signIn' | 'records'>;
  readonly dialogs: Pick<DialogQueue, 'confirmInRoom' | 'chooseAction'>;
  readonly rooms: Pick<PersonsRooms, 'isOnAccount' | 'forget'>;
  readonly ownRoutes: OwnRoutes;
  say(status: Status): void;
};

export const SIGNERS: Readonly<Record<SessionMethod, string>> = {
  nip07: 'your Nostr browser extension',
  bunker: 'your bunker',
  amber: 'your Android signer app',
  nsec: 'your pasted key, which is not kept after a reload',
  redirect: 'your Nostr signer',
};

export const WAY_BACK = 'You will need its invitation link to come back.';
const WHAT_STAYS = `${WAY_BACK} This does not revoke access or erase relay history.`;
const SOON_CLOSED =
  'You keep this room, and its link works only while a member is there to answer. Soon after you forget it, nobody can be let ' +
  'in any more, not even you.';
const NOT_ON_ACCOUNT = 'Signed in, and this room is not saved to that account. Nothing was forgotten.';

/** Takes a room out of the person's list for good, once they have confirmed it. */
export function createForgetFlow({ person, dialogs, rooms, ownRoutes, say }: ForgetFlowNeeds) {
  const { account, records } = person;

  async function forget(roomId: string): Promise<void> {
    // a room that is over cannot be opened any more, and its route is withdrawn only in the open room
    if (ownRoutes.holder(roomId) === null) await ownRoutes.release(roomId);
    rooms.forget(roomId);
  }

  async function forgetRoom(room: Pick<RoomRow, 'roomId' | 'title'>): Promise<void> {
    const { roomId, title } = room;
    if (ownRoutes.holder(roomId) === account.remembered?.pubkey) throw new Error(WITHDRAW_FIRST.forget);
    if (!account.current && rooms.isOnAccount(roomId)) return reconnectFirst(room);
    const isToClose = closesWithout(records, roomId, account.remembered?.pubkey);
    const where = account.current ? 'from your Nostr room bookmarks on all devices' : 'on this device';
    // the question is right only until the person signs in or out
    const isConfirmed = await dialogs.confirmInRoom(account.life, {
      title: `Forget ${title}?`,
      message: [`Remove it ${where}.`, WHAT_STAYS, isToClose && SOON_CLOSED].filter(Boolean).join(' '),
      confirmLabel: 'Forget room',
      danger: true,
    });
    if (isConfirmed) await forget(roomId);
  }

  /** Offers to reconnect the signer first: only the signed-in account can tell the person's other devices. */
  async function reconnectFirst(room: Pick<RoomRow, 'roomId' | 'title'>): Promise<void> {
    const { remembered } = account;
    if (!remembered) return;
    const signer = SIGNERS[remembered.method];
    const answer = await dialogs.chooseAction(
      {
        title: `Reconnect before forgetting ${room.title}?`,
        message:
          `This room is also saved to your Nostr account (${shortNpub(remembered.pubkey)}), and ${signer} is not connected ` +
          'in this tab. Forgetting it here removes it from this browser only; it comes back the next time you sign in. ' +
          `Reconnect ${signer} first to remove it from your account on every device.`,
        confirmLabel: 'Reconnect first',
        alternativeLabel: 'Forget in this browser only',
        alternativeDanger: true,
      },
      account.life,
    );
    if (answer === 'alternative') await forget(room.roomId);
    if (answer !== 'confirm' || !(await person.signIn())) return;
    if (rooms.isOnAccount(room.roomId)) await forgetRoom(room);
    else say({ kind: 'done', text: NOT_ON_ACCOUNT });
  }

  return (room: Pick<RoomRow, 'roomId' | 'title'>): void =>
    void forgetRoom(room).catch((error) => say({ kind: 'problem', text: error.message }));
}

/**
 * Whether the person keeps a room into which members let each guest. They have that right from its keeper, for half a day at a
 * time.
 */
function closesWithout(records: PersonStore, roomId: string, pubkey = ''): boolean {
  const room = loadKnownRoom(records, roomId);
  const link = readLink(room?.link ?? '');
  if (!link?.invitation || link.invitation.persistent) return false;
  const key = keeperKey(records, room?.joinedAs ?? pubkey, { roomId, authority: link.authority, inviterSk: null });
  wipe(key);
  return key !== null;
}
