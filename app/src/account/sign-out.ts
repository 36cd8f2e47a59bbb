import type { BoardsAtSignOut } from '../../../lib/board/remove-from-device/boards-at-sign-out.ts';
import type { DialogQueue } from '../../../lib/ui/dialog-queue.ts';
import type { LoginStorage } from '../../../obrin-login/src/login-storage.ts';
import { logout } from '../../../obrin-login/src/logout.ts';
import { clearClientKey, clearSessionStorage } from '../../../obrin-login/src/stored-session.ts';
import { forgetPasses } from '../records/device-records.ts';
import { leaveName } from '../records/person-name.ts';
import type { Status } from '../shell/status-line.ts';
import type { AccountContext } from './account-context.ts';
import type { GroupKeysAtSignOut } from './group-keys.ts';
import { type ClosingNeeds, mayClose, type OpenRooms } from './open-rooms.ts';
import type { OwnRecords } from './own-records.ts';
import type { SignerPersonas } from './signer-personas.ts';

export type SignOutNeeds = {
  readonly account: AccountContext;
  readonly storage: LoginStorage;
  readonly records: OwnRecords;
  readonly personas: SignerPersonas;
  readonly rooms: OpenRooms;
  readonly boards: BoardsAtSignOut;
  readonly groupKeys?: GroupKeysAtSignOut | undefined;
  /** Whether a full disk has not taken what stands in such records now. */
  wouldLose(isMeant: (key: string) => boolean): boolean;
  readonly dialogs: ClosingNeeds['dialogs'] & Pick<DialogQueue, 'chooseAction'>;
  readonly say: (status: Status) => void;
};

const STAYS = 'What was said there stays on this device.';
const SIGNED_OUT = 'Signed out. This forgets this browser’s connection to your signer.';
const PERSONA_SIGNED_OUT = `${SIGNED_OUT} Your rooms come back when you sign in again.`;
const CONNECTION_STAYS: Status = {
  kind: 'problem',
  text: 'Signed out, but the saved connection to your signer could not be removed. End it in your signer.',
};

const NOT_KEPT: Status = {
  kind: 'problem',
  text:
    'Signed out, but this device has no space left to keep that. Make space on its disk before you close Quendle, or you are ' +
    'signed in again at the next start.',
};

/** The rooms stay, with their keys and unsent messages: the person finds them again when they sign in. */
export function createSignOut(needs: SignOutNeeds) {
  const { account, storage, records, personas, rooms, boards, groupKeys, dialogs, say } = needs;
  function checkFree(): void {
    const first = account.firstToDo();
    if (first) throw new Error(`${first} before signing out.`);
  }

  return async (): Promise<void> => {
    await account.exclusively(async () => {
      checkFree();
      const { current, remembered } = account;
      if (!remembered) return;
      if (rooms.areOpen && !(await mayClose({ rooms, dialogs }, 'sign out', STAYS))) return;
      const question = await boards.question(remembered.pubkey).catch(unreadable);
      const answer = question ? await dialogs.chooseAction(question) : 'confirm';
      if (answer === 'cancel') return;
      const aboutGroups = await groupKeys?.question(remembered.pubkey);
      if (aboutGroups && !(await dialogs.confirmAction(aboutGroups))) return;
      if (rooms.isOnCall) {
        await rooms.leave();
        // what was being recorded there is kept only now
        checkFree();
      }
      // what cannot be removed keeps the person signed in: they can try again
      if (answer === 'alternative') await boards.remove(remembered.pubkey);
      const isPersona = records.arePersonal;
      // Without these, nobody at this device gets into the rooms as this person. Like the sign-out itself they are gone before
      // anything is waited for: the program may end at any moment.
      forgetPasses(records.current(), remembered.pubkey);
      if (!isPersona) leaveName(records.current(), remembered.pubkey);
      const [forgotten] = await Promise.all([
        !isPersona || forgetPersona(remembered.pubkey),
        clearSessionStorage(storage, remembered.pubkey),
        account.signOut(),
        rooms.leave(),
      ]);
      await groupKeys?.clear(remembered.pubkey);
      await logout(current, storage, remembered.pubkey);
      await clearClientKey(storage);
      if (needs.wouldLose(() => true)) say(NOT_KEPT);
      else if (!forgotten) say(CONNECTION_STAYS);
      else say({ kind: 'done', text: isPersona ? PERSONA_SIGNED_OUT : SIGNED_OUT });
    });
  };

  /** Whoever wants to leave can, also when nobody can tell which boards they have: those stay. */
  function unreadable(error: unknown): null {
    console.warn('The boards of whoever signs out could not be read:', error);
    return null;
  }

  /** The same when their connection cannot be removed. */
  async function forgetPersona(pubkey: string): Promise<boolean> {
    try {
      await personas.disconnect(pubkey);
      return true;
    } catch (error) {
      console.warn('A persona could not be removed:', error);
      return false;
    }
  }
}
