import { type Clock, pause } from '../../../lib/flow/clock.ts';
import { beginForgetting } from '../../../lib/storage/erase-device.ts';
import { FORGETTING, IS_FORGETTING } from '../../../lib/storage/forget-records.ts';
import { countWindows } from '../../../lib/storage/open-windows.ts';
import type { DialogQueue } from '../../../lib/ui/dialog-queue.ts';
import type { LoginStorage } from '../../../obrin-login/src/login-storage.ts';
import { logout } from '../../../obrin-login/src/logout.ts';
import type { DeviceStore } from '../records/stores.ts';
import type { AccountContext } from './account-context.ts';
import type { OpenRooms } from './open-rooms.ts';

export type ForgetBrowserNeeds = {
  readonly account: AccountContext;
  readonly store: DeviceStore;
  readonly login: LoginStorage;
  readonly clock: Clock;
  readonly window: Window;
  readonly dialogs: Pick<DialogQueue, 'confirmAction'>;
  readonly rooms: OpenRooms;
  /** What the person has elsewhere, and could not reach any more from here: says what to do about it first, or null. */
  leftElsewhere(): Promise<string | null>;
};

const QUESTION = {
  title: 'Forget this browser?',
  message: `This removes, from this browser only:
- your visitor identity
- every room kept here, its keys and the history this browser kept of it
- contacts and verified people
- text size and volume choices
- saved connections to Nostr signers

It does not remove anything from relays or from other people’s devices. Signed-in room bookmarks on your Nostr account stay unless you Forget each room first.`,
  confirmLabel: 'Forget this browser',
  danger: true,
};

const ALL_THE_SAME = { title: 'Forget it all the same?', confirmLabel: 'Forget all the same', danger: true };

const ON_CALL = 'Leave the call before forgetting this browser.';
const BUSY = 'Somebody is being signed in or out. Try again when that is done.';
const OTHER_WINDOW = 'Another window of Quendle does not close. Close it, then try again. Nothing has been removed.';

const OTHERS_CLOSE_WITHIN_MS = 8000;
const LOOK_MS = 100;

/**
 * Everything is removed by the next start, before it opens anything (`finish-forgetting.ts`): nothing can be written any more then
 * under a key that is gone. Here the other windows make way, and the person's signer hears of it.
 */
export function createForgetBrowser(needs: ForgetBrowserNeeds): () => Promise<void> {
  const { account, store, login, clock, window, dialogs, rooms } = needs;

  /** Other windows of the program begin anew when they see the mark, and wait for its end. */
  async function areOthersGone(): Promise<boolean> {
    const latest = clock.steadyMs() + OTHERS_CLOSE_WITHIN_MS;
    while (((await countWindows(window.navigator)) ?? 1) > 1) {
      if (clock.steadyMs() >= latest) return false;
      await pause(clock, LOOK_MS);
    }
    return true;
  }

  async function forget(): Promise<void> {
    if (rooms.isOnCall) throw new Error(ON_CALL);
    if (!(await dialogs.confirmAction(QUESTION))) return;
    const left = await needs.leftElsewhere();
    // a server that is gone for good must not hold the browser for ever
    if (left && !(await dialogs.confirmAction({ ...ALL_THE_SAME, message: left }))) return;
    await beginForgetting(clock, () => store.set(FORGETTING, IS_FORGETTING));
    if (!(await areOthersGone())) {
      store.remove(FORGETTING);
      throw new Error(OTHER_WINDOW);
    }
    try {
      await rooms.leave();
      if (account.current) await logout(account.current, login, account.current.pubkey);
    } catch (error) {
      // it would go with the next start in any case
      console.warn('Not everybody heard that this browser forgets:', error);
    }
    // nobody is to be asked about drafts that go anyway
    window.addEventListener('beforeunload', (event) => event.stopImmediatePropagation(), { capture: true });
    // that of boards asks by itself
    for (const frame of window.document.querySelectorAll('iframe')) frame.remove();
    window.location.reload();
  }

  window.addEventListener('storage', ({ key, newValue }) => {
    if (key === FORGETTING && newValue === IS_FORGETTING) window.location.reload();
  });

  return async () => {
    const isDone = await account.exclusively(async () => {
      await forget();
      return true;
    });
    if (!isDone) throw new Error(BUSY);
  };
}
