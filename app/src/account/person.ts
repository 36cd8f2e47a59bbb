import type { Clock } from '../../../lib/flow/clock.ts';
import type { KeyValueStore } from '../../../lib/storage/key-value-store.ts';
import { type ExtensionHost, hasNip07 } from '../../../obrin-login/src/nip07-signer.ts';
import type { DoorNeeds } from '../room/door/show-door.ts';
import { hasPass } from '../room/join/who-goes-in.ts';
import type { Status } from '../shell/status-line.ts';
import { type Account, type AccountContext, createAccountContext } from './account-context.ts';
import { drawAccount } from './account-view.tsx';
import { guestName, saveGuestName } from './guest-name.ts';
import { createPageLogin } from './page-login.ts';
import { rememberedAccount } from './remembered-account.ts';
import { savedSignerRestore } from './restore-saved-signer.ts';
import { createSignIn, createSignOut } from './sign-in.ts';

export type PersonNeeds = {
  readonly store: KeyValueStore;
  readonly clock: Clock;
  readonly window: Window & ExtensionHost;
  /** Where the person sees who they are, and signs in and out. */
  readonly menu: HTMLElement;
  readonly dialog: HTMLDialogElement;
  showStatus(status: Status): void;
};

/** The person at this window: their Nostr account, if they have one, and what they are called in rooms. */
export interface Person {
  readonly account: AccountContext;
  /** Settles when the sign-in of the last time is back, or cannot be had without the person. */
  readonly signerRestored: Promise<void>;
  /** Gives null when they gave up. */
  signIn(): Promise<Account | null>;
  name(): string | null;
  /** Null changes nothing. */
  rename(name: string | null): void;
  /** As they stand at the door of a room. */
  readonly atDoor: DoorNeeds['visitor'];
}

export function createPerson({ store, clock, window, menu, dialog, showStatus }: PersonNeeds): Person {
  const account = createAccountContext();
  const signerRestored = savedSignerRestore({ account, store, host: window, clock });
  const login = createPageLogin({ store, clock, host: window, origin: window.location.origin, dialog });
  const signIn = createSignIn({ account, store, login, say: showStatus });
  const signOut = createSignOut({ account, store, say: showStatus });
  const name = () => guestName(store);

  const orSayWhyNot = (work: () => Promise<unknown>) => () =>
    void work().catch((error) => showStatus({ kind: 'problem', text: error.message }));
  const actions = { signIn: orSayWhyNot(signIn), signOut: orSayWhyNot(signOut) };

  function draw(): void {
    const pubkey = (account.current ?? rememberedAccount(store))?.pubkey ?? null;
    drawAccount(menu, { pubkey, connected: account.current !== null, name: name() }, actions);
  }

  account.onChange(draw);
  draw();
  return {
    account,
    signerRestored,
    signIn,
    name,
    rename(next) {
      if (next === null) return;
      saveGuestName(store, next);
      draw();
    },
    atDoor(roomId) {
      const remembered = rememberedAccount(store);
      return {
        signedIn: account.current !== null,
        remembered: remembered !== null,
        hasPass: remembered !== null && roomId !== null && hasPass(store, roomId, remembered.pubkey, clock),
        extension: hasNip07(window),
        name: name(),
      };
    },
  };
}
