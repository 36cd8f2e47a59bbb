import type { Lock } from '../../../lib/flow/lock.ts';
import type { RelayNeeds } from '../../../lib/nostr/relay-link.ts';
import type { KeyValueStore } from '../../../lib/storage/key-value-store.ts';
import { type ExtensionHost, hasNip07 } from '../../../obrin-login/src/nip07-signer.ts';
import { sealedLoginStorage } from '../../../obrin-login/src/sealed-values.ts';
import { createDeviceStore, type PersonStore } from '../records/stores.ts';
import type { Status } from '../shell/status-line.ts';
import { type Account, type AccountContext, createAccountContext } from './account-context.ts';
import { drawAccount } from './account-view.tsx';
import { guestName, saveGuestName } from './guest-name.ts';
import type { AccountNetwork } from './network/account-network.ts';
import { createOwnRecords, type OwnRecords } from './own-records.ts';
import { createPageLogin } from './page-login.ts';
import type { Persona } from './persona-connection.ts';
import { createPersonas, type PersonaNeeds } from './personas.ts';
import { createPersonasDialog } from './personas-dialog.ts';
import type { AccountProfile } from './profile/account-profile.ts';
import { createAccountMemory } from './remembered-account.ts';
import { restoreSavedSigner } from './restore-saved-signer.ts';
import { createSignIn } from './sign-in.ts';
import { createSignOut } from './sign-out.ts';
import type { SignerApproval } from './signer-approval.ts';
import { createSignerPersonas, personaRecordStore } from './signer-personas.ts';
import { createSignerReturn } from './signer-return.ts';
import { hasPass } from './who-goes-in.ts';

export type PersonNeeds = RelayNeeds & {
  /** Shared by all windows of the program. */
  readonly storage: KeyValueStore;
  /** This window's own. */
  readonly tab: KeyValueStore;
  readonly lock: Lock;
  /** Over which signers on other devices answer. */
  readonly relayUrls: readonly string[];
  readonly window: Window & ExtensionHost;
  /** Where the person sees who they are, and signs in and out. */
  readonly menu: HTMLElement;
  readonly personasDialog: HTMLDialogElement;
  /** The room at whose door the person stands. */
  roomAtDoor(): string | null;
  /** Takes the room that the person is in off the screen, and resolves when it has closed. */
  leaveRoom(): Promise<void>;
  readonly approval: SignerApproval;
  showStatus(status: Status): void;
  openRelays(): void;
  /** What the account may reach. */
  readonly network: AccountNetwork;
  openNetwork(): void;
  /** Follows the public profile of whoever acts here; `onChange` tells of news. */
  followProfile(recordsOf: OwnRecords['of'], onChange: () => void): AccountProfile;
};

/** What a room's door has to know of the person. */
export type PersonAtDoor = {
  readonly signedIn: boolean;
  /** Somebody signed in on this device before. */
  readonly remembered: boolean;
  /** This device may still go into the room as that person, without asking their signer. */
  readonly hasPass: boolean;
  /** The browser has a signer that could sign in. */
  readonly extension: boolean;
  readonly name: string | null;
};

/** The person at this window: their Nostr account, if they have one, and what they are called in rooms. */
export interface Person {
  readonly account: AccountContext;
  /** Settles when the sign-in of the last time is back, or cannot be had without the person. */
  readonly signerRestored: Promise<void>;
  /** Their rooms, keys and unsent messages. Another object once somebody else acts here. */
  records(): PersonStore;
  /** Gives null when they gave up. */
  signIn(): Promise<Account | null>;
  name(): string | null;
  /** Null changes nothing. */
  rename(name: string | null): void;
  /** The room is null until its link has been read. */
  atDoor(roomId: string | null): PersonAtDoor;
}

const PATIENCE_MS = 10_000;
const NO_ANSWER = 'Your signer did not answer. Check it is on and online, or sign in another way.';
const UNAVAILABLE = 'Saved signer connections are unavailable. Open Personas to retry.';

export function createPerson(needs: PersonNeeds): Person {
  const { clock, window, menu, network, showStatus: say } = needs;
  const { origin } = window.location;
  const relays: RelayNeeds = { openSocket: needs.openSocket, clock, random: needs.random };
  const account = createAccountContext(createAccountMemory(createDeviceStore(needs.storage), needs.tab));
  const records = createOwnRecords(needs.storage, account);
  const storage = sealedLoginStorage(needs.storage);
  const restore: PersonaNeeds['restore'] = (from, whose) =>
    restoreSavedSigner(from, whose, { host: window, relays, relayUrls: needs.relayUrls, onauth: needs.approval.ask });
  const login = createPageLogin(needs);
  const saved = createSignerPersonas(personaRecordStore(needs.lock), origin);
  const personas = createPersonas({
    ...{ account, records, storage, login, restore, origin, say },
    personas: saved,
    leaveRoom: needs.leaveRoom,
  });
  const signerReturn = createSignerReturn({
    account,
    clock,
    window,
    async bringBack() {
      if (!records.arePersonal) return restore(storage, account.remembered?.pubkey ?? null);
      return account.remembered && personas.bringBack(account.remembered.pubkey);
    },
    onFailure: () => say({ kind: 'problem', text: UNAVAILABLE }),
  });
  const signInAnew = createSignIn({ account, storage, login, say });
  const signOut = createSignOut({ account, storage, records, personas: saved, say });
  const openPersonas = createPersonasDialog({
    ...{ account, records, saved, personas },
    dialog: needs.personasDialog,
    roomAtDoor: needs.roomAtDoor,
    opener: () => menu.querySelector('#homeSignIn, .account-button'),
  });

  async function signIn(): Promise<Account | null> {
    needs.approval.allow();
    if (signerReturn.isAwaited && (await isBackInTime())) return account.current;
    return records.arePersonal ? personas.add('') : signInAnew();
  }

  /** A signer on another device may only have been asleep. */
  async function isBackInTime(): Promise<boolean> {
    say({ kind: 'progress', text: 'Reconnecting to your signer…' });
    const patience = new Promise<false>((resolve) => clock.later(() => resolve(false), PATIENCE_MS));
    const isBack = await Promise.race([signerReturn.now(), patience]);
    say(isBack ? { kind: 'done', text: 'Reconnected to your signer.' } : { kind: 'problem', text: NO_ANSWER });
    return isBack;
  }

  const orSayWhyNot = (work: () => Promise<unknown>) => () =>
    void work().catch((error) => say({ kind: 'problem', text: error.message }));
  const actions = {
    signIn: () => (account.remembered === null && records.arePersonal ? openPersonas() : orSayWhyNot(signIn)()),
    signOut: orSayWhyNot(signOut),
    switchPersona: openPersonas,
    openRelays: needs.openRelays,
    openNetwork: needs.openNetwork,
  };
  const name = () => guestName(records.current());
  const profile = needs.followProfile(records.of, draw);
  network.listen(profile.startAnew);
  /** By the names that the person gave them. */
  let named: readonly Persona[] = [];

  function draw(): void {
    const pubkey = account.remembered?.pubkey ?? null;
    const said = profile.of(pubkey);
    const label = named.find((persona) => persona.pubkey === pubkey)?.label || null;
    const shown = { name: label ?? said?.name ?? name(), picture: said?.picture ?? null };
    drawAccount(menu, { pubkey, connected: account.current !== null, network, ...shown }, actions);
  }

  async function readNames(): Promise<void> {
    if (!records.arePersonal) return;
    named = (await saved.selection())?.personas ?? [];
    draw();
  }

  function update(): void {
    draw();
    if (!account.busy) readNames().catch((error) => console.warn('The names of personas could not be read:', error));
  }

  account.onChange(update);
  update();
  return {
    account,
    signerRestored: signerReturn.first,
    records: records.current,
    signIn,
    name,
    rename(next) {
      if (next === null) return;
      saveGuestName(records.current(), next);
      draw();
    },
    atDoor(roomId) {
      const { current, remembered } = account;
      return {
        signedIn: current !== null,
        remembered: remembered !== null,
        hasPass: remembered !== null && roomId !== null && hasPass(records.current(), roomId, remembered.pubkey, clock),
        extension: hasNip07(window),
        name: name(),
      };
    },
  };
}
