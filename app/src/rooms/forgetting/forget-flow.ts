import { wipe } from '../../../../lib/crypto/bytes.ts';
import { readLink } from '../../../../lib/home-node/any-link.ts';
import type { DialogQueue } from '../../../../lib/ui/dialog-queue.ts';
import { setApart } from '../../../../lib/ui/set-apart.ts';
import type { SessionMethod } from '../../../../obrin-login/src/login-types.ts';
import type { Person } from '../../account/person.ts';
import { shortNpub } from '../../account/short-npub.ts';
import { keeperKey } from '../../joining/link/keeper-key.ts';
import { readRoomEpochRecord } from '../../records/epoch-records.ts';
import { unlessSealed } from '../../records/records.ts';
import { readRoomPeople } from '../../records/room-people.ts';
import { loadKnownRoom } from '../../records/saved-room.ts';
import type { PersonStore } from '../../records/stores.ts';
import type { Status } from '../../shell/status-line.ts';
import type { RoomRow } from '../list/room-list-model.ts';
import type { PersonsRooms } from '../of-account/follow-account.ts';
import { type OwnRoutes, WITHDRAW_FIRST } from '../own-routes.ts';
import { participantsOf } from './forget-room.ts';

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
const KEY_CHANGED = 'The room’s key has changed, so another member has to be there then as well.';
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
    const where = account.current ? 'from your Nostr room bookmarks on all devices' : 'on this device';
    // the question is right only until the person signs in or out
    const isConfirmed = await dialogs.confirmInRoom(account.life, {
      title: `Forget ${setApart(title)}?`,
      message: [`Remove it ${where}.`, WHAT_STAYS, wayBackNote(records, roomId, account.remembered?.pubkey)]
        .filter(Boolean)
        .join(' '),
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
        title: `Reconnect before forgetting ${setApart(room.title)}?`,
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

/** What the person has to know besides, where the link alone does not lead back into the room. */
function wayBackNote(records: PersonStore, roomId: string, pubkey = ''): string | null {
  const room = loadKnownRoom(records, roomId);
  const link = readLink(room?.link ?? '');
  if (!link?.invitation) return null;
  const others = othersWithKey(records, roomId, pubkey);
  // into other rooms members let each guest, a right that they have from the keeper for half a day at a time
  if (!link.invitation.persistent || others === 0) {
    const key = keeperKey(records, room?.joinedAs ?? pubkey, { roomId, authority: link.authority, inviterSk: null });
    wipe(key);
    if (key) return SOON_CLOSED;
  }
  return others === null ? null : KEY_CHANGED;
}

/** How many others may have the room's present key. Null where that is still the first one, to which the link leads. */
function othersWithKey(records: PersonStore, roomId: string, pubkey: string): number | null {
  const people = readRoomPeople(records, roomId);
  const epoch = unlessSealed(() => readRoomEpochRecord(records, roomId), null);
  if (!people?.epoch && !epoch) return null;
  const seen = people?.people.flatMap(({ participant, hasKey }) => (hasKey ? [participant] : [])) ?? [];
  const others = new Set([...seen, ...(epoch?.members ?? [])]);
  for (const own of participantsOf(records, roomId, pubkey)) others.delete(own);
  return others.size;
}
