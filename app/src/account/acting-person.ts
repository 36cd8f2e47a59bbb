import { createBoardsAtSignOut } from '../../../lib/board/remove-from-device/boards-at-sign-out.ts';
import { createLife } from '../../../lib/flow/life.ts';
import { createListeners } from '../../../lib/flow/listeners.ts';
import type { Lock } from '../../../lib/flow/lock.ts';
import type { RelayNeeds } from '../../../lib/nostr/relay-link.ts';
import type { RelayDescription } from '../../../lib/nostr/transport.ts';
import type { RosterProfile } from '../../../lib/room/wire/roster-profile.ts';
import type { KeyValueStore } from '../../../lib/storage/key-value-store.ts';
import type { LargeRecordStore } from '../../../lib/storage/large-records.ts';
import type { DialogQueue } from '../../../lib/ui/dialog-queue.ts';
import { hasSignerAnswer } from '../../../obrin-login/src/callback-address.ts';
import { type ExtensionHost, hasNip07 } from '../../../obrin-login/src/nip07-signer.ts';
import { OtherKeyError } from '../../../obrin-login/src/other-key-error.ts';
import { sealedLoginStorage } from '../../../obrin-login/src/sealed-values.ts';
import type { PeoplePictures } from '../pictures/people-pictures.ts';
import { type InRoom, nameInRoom } from '../records/name-in-room.ts';
import { hasGuestsName, lendName, parkOlderName, personName, savePersonName } from '../records/person-name.ts';
import { loadSavedRoom } from '../records/saved-room.ts';
import { createDeviceStore, type PersonStore } from '../records/stores.ts';
import type { Status } from '../shell/status-line.ts';
import { type Account, type AccountContext, createAccountContext } from './account-context.ts';
import { type AccountActions, type AccountModel, drawAccount } from './account-view.tsx';
import { createForgetBrowser, type ForgetBrowserNeeds } from './forget-browser.ts';
import type { GroupKeysAtSignOut } from './group-keys.ts';
import type { AccountNetwork } from './network/account-network.ts';
import { type OpenRooms, outsideRooms } from './open-rooms.ts';
import { createOwnRecords, type OwnRecords, PERSONAS_IN_USE } from './own-records.ts';
import { createPageLogin } from './page-login.ts';
import type { Person } from './person.ts';
import type { Persona } from './persona-connection.ts';
import { createPersonas, type PersonaNeeds } from './personas.ts';
import { openPersonas } from './personas-dialog.tsx';
import { joinedAt, type PersonaRow, personasModel, switchLabel } from './personas-model.ts';
import type { AccountProfile } from './profile/account-profile.ts';
import { createAccountMemory } from './remembered-account.ts';
import { createRemovePersona } from './remove-persona.ts';
import { restoreSavedSigner } from './restore-saved-signer.ts';
import { createSignIn } from './sign-in.ts';
import { signInRelays } from './sign-in-relays.ts';
import { takeSignInRequest } from './sign-in-request.ts';
import { createSignOut, type SignOutNeeds } from './sign-out.ts';
import type { SignerApproval } from './signer-approval.ts';
import { createSignerPersonas, personaRecordStore } from './signer-personas.ts';
import { createSignerReturn } from './signer-return.ts';
import { hasPairingRunOut, hasPass, wasGuest } from './who-goes-in.ts';

export type ActingPersonNeeds = RelayNeeds & {
  /** Shared by all windows of the program. */
  readonly storage: KeyValueStore;
  /** This window's own. */
  readonly tab: KeyValueStore;
  readonly wouldLose: SignOutNeeds['wouldLose'];
  readonly lock: Lock;
  /** The person's own relays, as they are chosen now. */
  ownRelays(): readonly RelayDescription[];
  /** The relay on which signers on other devices find this program, whatever relays the person chose. */
  readonly publicRelay: string | undefined;
  readonly window: Window & ExtensionHost;
  /** The element in which the person sees who they are, and signs in and out. */
  readonly menu: HTMLElement;
  /** The room at whose door the person stands. */
  roomAtDoor(): string | null;
  readonly rooms: OpenRooms;
  /** What grows with use, by account. */
  readonly largeRecords: Pick<LargeRecordStore, 'forgetAccount'>;
  readonly approval: SignerApproval;
  /** The web application in which people can keep their key, where there is one. */
  readonly signerApp: string | undefined;
  readonly dialogs: Pick<DialogQueue, 'confirmAction' | 'chooseAction'>;
  showStatus(status: Status): void;
  /** What the account may reach. */
  readonly network: AccountNetwork;
  readonly pictures: Pick<PeoplePictures, 'at' | 'stop'>;
  readonly leftElsewhere: ForgetBrowserNeeds['leftElsewhere'];
  readonly groupKeys?: GroupKeysAtSignOut | undefined;
  openAccount(): void;
  openSettings(): void;
  /** Follows the public profile of the acting account; `onChange` tells of news. */
  followProfile(recordsOf: OwnRecords['of'], onChange: () => void): AccountProfile;
};

/** Who acts at this window, and how that changes: by signing in and out, and from one persona to another. */
export interface ActingPerson {
  readonly account: AccountContext;
  readonly current: Person;
  /** The acting person as screens show them. */
  shown(): AccountModel;
  /** Told whenever that changes. */
  onShown(listener: () => void): () => void;
  /** Their public profile, for a room in which they are under this key. Null where they go by a name alone. */
  profileFor(participant: string): Promise<RosterProfile | null>;
  /** Rooms get this one from now on. Throws the sentence to show when they have not signed it. */
  keepProfile(participant: string, event: unknown): void;
  /** What their rooms see beside their name. */
  readonly photo: Pick<AccountProfile, 'choosePhoto' | 'hasChosenPhoto'>;
  /** What they can do about who they are. */
  readonly actions: AccountActions;
  /** The personas that are kept here and do not act now. */
  otherPersonas(): readonly PersonaRow[];
  removePersona(persona: PersonaRow): void;
  forgetBrowser(): void;
  /** The listener is told when another person has taken the place of `before`. It ends the life of that one. */
  onChange(listener: (now: Person, before: Person) => void): () => void;
}

/** A person without records of their own may sign in as another one and stay the same person here. */
type Acting = Omit<Person, 'pubkey'> & { pubkey: Person['pubkey'] };

const NO_ANSWER = 'Your signer did not answer. Check it is on and online, or sign in another way.';
const OTHER_KEY = 'Your signer speaks for another account now. Sign in again to go on as this one.';
const UNAVAILABLE = 'Saved signer connections are unavailable. Open Personas to retry.';

export function createActingPerson(needs: ActingPersonNeeds): ActingPerson {
  const { clock, window, menu, network, publicRelay, roomAtDoor, rooms, dialogs, showStatus: say } = needs;
  const { origin } = window.location;
  const relays: RelayNeeds = { openSocket: needs.openSocket, clock, random: needs.random };
  const store = createDeviceStore(needs.storage);
  const memory = createAccountMemory(store, needs.tab);
  const account = createAccountContext(memory);
  const records = createOwnRecords(needs.storage, account);
  const storage = sealedLoginStorage(needs.storage);
  const restore: PersonaNeeds['restore'] = (from, whose) =>
    restoreSavedSigner(from, whose, { host: window, relays, signInRelay: publicRelay, onauth: needs.approval.ask });
  const login = createPageLogin({ ...needs, storage, relayUrls: () => signInRelays(needs.ownRelays(), publicRelay) });
  const saved = createSignerPersonas(personaRecordStore(needs.lock), origin);
  const personas = createPersonas({
    account,
    records,
    storage,
    login,
    restore,
    rooms,
    dialogs,
    origin,
    say,
    personas: saved,
  });
  const signInAnew = createSignIn({ account, storage, records, rooms, login, say });
  const signInHere = () => (records.arePersonal ? personas.add('') : signInAnew());
  const signerReturn = createSignerReturn({
    account,
    clock,
    window,
    async takeAnswer() {
      if (!hasSignerAnswer(window.location)) return false;
      const signedIn = signInHere().catch((error) => say({ kind: 'problem', text: error.message }));
      return Boolean(await signedIn);
    },
    bringBack: personas.bringBack,
    onFailure: (error) => say({ kind: 'problem', text: error instanceof OtherKeyError ? OTHER_KEY : UNAVAILABLE }),
  });
  const boards = createBoardsAtSignOut(clock);
  const signOut = createSignOut({ ...needs, account, storage, records, personas: saved, boards, say });
  const removePersona = createRemovePersona({ ...needs, account, memory, records, saved });
  const forgetBrowser = createForgetBrowser({ ...needs, account, store, login: storage });
  const switchPersona = () => openPersonas(window.document, { account, records, saved, personas, roomAtDoor });

  async function signIn(): Promise<Account | null> {
    needs.approval.allow();
    if (signerReturn.isAwaited && (await isBackInTime())) return account.current;
    return outsideRooms({ account, rooms, dialogs }, signInHere);
  }

  /** A signer on another device may only have been asleep. */
  async function isBackInTime(): Promise<boolean> {
    say({ kind: 'progress', text: 'Reconnecting to your signer…' });
    const isBack = await signerReturn.soon();
    if (isBack) say({ kind: 'done', text: 'Reconnected to your signer.' });
    else if (signerReturn.isAwaited) say({ kind: 'problem', text: NO_ANSWER });
    return isBack;
  }

  const orSayWhyNot = (work: () => Promise<unknown>) => () =>
    void work().catch((error) => say({ kind: 'problem', text: error.message }));
  const actions = {
    signIn: () => (account.remembered === null && records.arePersonal ? switchPersona() : orSayWhyNot(signIn)()),
    signOut: orSayWhyNot(signOut),
    switchPersona,
    openAccount: needs.openAccount,
    openSettings: needs.openSettings,
  };
  const drawn = createListeners('account view');
  const profile = needs.followProfile(records.of, draw);
  network.listen(profile.startAnew);
  /** The personas, by the names that the person gave them. */
  let named: readonly Persona[] = [];

  const changed = createListeners<[Person, Person]>();
  let current = begin();

  /** Begins the life of a person, whose records are theirs alone or those that all people here share. */
  function begin(): Acting {
    const own = records.current();
    const pubkey = () => account.remembered?.pubkey ?? null;
    const name = (room?: InRoom) => (room ? nameInRoom(own, pubkey(), room) : personName(own, pubkey()));
    lend(own, pubkey());
    return {
      ...createLife(),
      pubkey: pubkey(),
      account,
      records: own,
      signerRestored: signerReturn.first,
      signIn,
      name,
      reconnect: signerReturn.soon,
      rename(next, { byNameAlone, isFound } = {}) {
        if (next === null) return;
        const account = byNameAlone ? null : pubkey();
        if (account !== null) parkOlderName(own, account);
        savePersonName(own, account, next, isFound ? 0 : clock.nowMs());
        lend(own, pubkey());
        draw();
      },
      atDoor(roomId) {
        const { remembered } = account;
        return {
          signedIn: account.current !== null,
          remembered: remembered !== null,
          hasPass: remembered !== null && roomId !== null && hasPass(own, roomId, remembered.pubkey, clock),
          wasGuest: remembered !== null && roomId !== null && wasGuest(own, roomId, remembered.pubkey),
          hasLeft: roomId !== null && loadSavedRoom(own, roomId)?.left === true,
          pairingRanOut: roomId !== null && hasPairingRunOut({ store: own, clock }, roomId),
          extension: hasNip07(window),
          name: name(),
          hasGuestsName: remembered !== null && hasGuestsName(own, remembered.pubkey),
          guestName: personName(own, null),
          switchPersona: switchLabel(personasAt(roomId)),
        };
      },
    };
  }

  /** A full disk must not keep the person from beginning. */
  function lend(own: PersonStore, pubkey: string | null): void {
    try {
      lendName(own, pubkey);
    } catch (error) {
      console.warn('Earlier versions would not find the person’s name:', error);
    }
  }

  function shown(): AccountModel {
    const pubkey = account.remembered?.pubkey ?? null;
    const said = profile.of(pubkey);
    const label = named.find((persona) => persona.pubkey === pubkey)?.label || null;
    const name = label ?? said?.name ?? personName(records.current(), pubkey);
    const picture = said?.picture ? needs.pictures.at(said.picture) : null;
    return { pubkey, connected: account.current !== null, network, name, picture };
  }

  const personasAt = (roomId: string | null) =>
    personasModel({
      account: account.remembered,
      connected: account.current !== null,
      selection: { active: null, personas: named },
      nameOf: (pubkey) => personName(records.of(pubkey), pubkey),
      joinedAt: (pubkey) => joinedAt(records, roomId, pubkey),
    });

  function draw(): void {
    drawAccount(menu, shown(), actions);
    drawn.tell();
  }

  async function readNames(): Promise<void> {
    if (!records.arePersonal) return;
    named = (await saved.selection())?.personas ?? [];
    draw();
  }

  function update(): void {
    if ((account.remembered?.pubkey ?? null) !== current.pubkey) needs.pictures.stop();
    draw();
    if (account.busy) {
      if (account.hasSignedOut && current.pubkey !== null) signedOut.postMessage(current.pubkey);
      return;
    }
    readNames().catch((error) => console.warn('The names of personas could not be read:', error));
    if (records.current() === current.records) {
      current.pubkey = account.remembered?.pubkey ?? null;
      return;
    }
    const before = current;
    current = begin();
    changed.tell(current, before);
  }

  // the next person at this computer would go on as this one in another window
  const signedOut = new BroadcastChannel('quendle.signed-out');
  signedOut.addEventListener('message', async ({ data }) => {
    const { current, remembered } = account;
    if (remembered?.pubkey !== data) return;
    // first, since a page with unsent words asks before it is loaded anew, and the next person may answer that it should stay
    try {
      await Promise.all([account.signOut(), rooms.leave()]);
      await current?.signer.close();
    } finally {
      window.location.reload();
    }
  });
  account.onChange(update);
  if (takeSignInRequest(window)) {
    // the signer of the last time may come back by itself
    void signerReturn.first.then(() => account.current === null && network.nostr && actions.signIn());
  }
  // another window has given each person here their own rooms
  window.addEventListener('storage', ({ key }) => key === PERSONAS_IN_USE && update());
  update();
  return {
    account,
    get current() {
      return current;
    },
    shown,
    actions,
    onShown: drawn.add,
    otherPersonas: () => personasAt(null).others,
    removePersona: (persona) => orSayWhyNot(() => removePersona(persona))(),
    forgetBrowser: orSayWhyNot(forgetBrowser),
    profileFor: async (participant) =>
      participant === account.remembered?.pubkey ? profile.forRoom(participant) : null,
    keepProfile: (participant, event) => profile.keep(participant, event),
    photo: profile,
    onChange: changed.add,
  };
}
