import type { Clock } from '../../../lib/flow/clock.ts';
import type { Lock } from '../../../lib/flow/lock.ts';
import type { KeyValueStore } from '../../../lib/storage/key-value-store.ts';
import { createLargeRecordStore } from '../../../lib/storage/large-records.ts';
import { createMemoryStore } from '../../../lib/storage/memory-store.ts';
import { login } from '../../../obrin-login/src/login.ts';
import { APART } from '../../../obrin-login/src/login-fixture.ts';
import type { LoginDialog } from '../../../obrin-login/src/login-types.ts';
import { createDeviceStore } from '../records/stores.ts';
import { createAccountContext } from './account-context.ts';
import { outsideRooms } from './open-rooms.ts';
import { createOwnRecords } from './own-records.ts';
import type { PageLogin } from './page-login.ts';
import { createPersonas, type PersonaNeeds } from './personas.ts';
import { createAccountMemory } from './remembered-account.ts';
import { createRemovePersona } from './remove-persona.ts';
import { restoreSavedSigner } from './restore-saved-signer.ts';
import { createSignIn } from './sign-in.ts';
import { createSignOut } from './sign-out.ts';
import { createSignerPersonas, personaRecordStore } from './signer-personas.ts';
import { createSignerReturn } from './signer-return.ts';

const turns = new Map<string, Promise<unknown>>();
/** As the browser's: all windows take turns. */
export const lock: Lock = (name, work) => {
  const turn = (turns.get(name) ?? Promise.resolve()).then(work);
  turns.set(
    name,
    turn.catch(() => {}),
  );
  return turn;
};

export const pasted =
  (key: string): LoginDialog =>
  (ways) =>
    ways.withPastedKey(key, '');
export const byExtension: LoginDialog = (ways) => ways.withExtension(new AbortController().signal);

export const copyOf = (store: KeyValueStore): KeyValueStore =>
  createMemoryStore(store.keys().map((key) => [key, store.get(key) ?? '']));

/** One start of the program on a device that keeps its storage, without its screens. `tab` outlives a reload. */
export function startAccount<C extends Clock>(
  clock: C,
  device: KeyValueStore = createMemoryStore(),
  host: { nostr?: unknown } = {},
  tab: KeyValueStore = createMemoryStore(),
) {
  const memory = createAccountMemory(createDeviceStore(device), tab);
  const account = createAccountContext(memory);
  const said: string[] = [];
  /** What the person was asked, and what they answer. */
  const asked: string[] = [];
  let agrees = true;
  /** Of the disk: what changes now is gone at the next start. */
  let isFull = false;
  const dialogs = {
    async confirmAction({ title }: { title: string }) {
      asked.push(title);
      return agrees;
    },
    chooseAction: async () => 'confirm' as const,
  };
  const boards = { question: async () => null, remove: async () => {} };
  /** What became of the room in which they are. */
  const happened: string[] = [];
  let isIn = false;
  const rooms = {
    get areOpen() {
      return isIn;
    },
    isOnCall: false,
    async leave() {
      if (isIn) happened.push('closed');
      isIn = false;
      return () => void happened.push('opened again');
    },
  };
  account.whileInRoom(() => isIn);
  const say = ({ text }: { text: string }) => void said.push(text);
  const records = createOwnRecords(device, account);
  const saved = createSignerPersonas(personaRecordStore(lock), APART.origin);
  const restore: PersonaNeeds['restore'] = (storage, whose) =>
    restoreSavedSigner(storage, whose, { host, relays: { ...APART, clock } });
  const by =
    (dialog: LoginDialog): PageLogin =>
    (storage, check) =>
      login({ ...APART, appName: 'Quendle', storage, check, clock, host, dialog });
  const needs = {
    account,
    storage: device,
    records,
    personas: saved,
    rooms,
    boards,
    dialogs,
    say,
    wouldLose: () => isFull,
  };
  const personasBy = (dialog: LoginDialog) =>
    createPersonas({ ...needs, login: by(dialog), restore, origin: APART.origin });
  const window = Object.assign(new EventTarget(), {
    document: Object.assign(new EventTarget(), { visibilityState: 'visible' }),
  });

  return {
    account,
    clock,
    device,
    tab,
    host,
    said,
    asked,
    happened,
    enterRoom({ isOnCall = false } = {}) {
      isIn = true;
      rooms.isOnCall = isOnCall;
    },
    leaveRoom: rooms.leave,
    answer(yes: boolean) {
      agrees = yes;
    },
    fillDisk() {
      isFull = true;
    },
    records,
    saved,
    boards,
    window,
    signIn: (dialog: LoginDialog) => outsideRooms(needs, createSignIn({ ...needs, login: by(dialog) })),
    signOut: createSignOut(needs),
    remove: createRemovePersona({
      account,
      memory,
      records,
      saved,
      largeRecords: createLargeRecordStore(),
      dialogs,
    }),
    add: (dialog: LoginDialog, label = '') => personasBy(dialog).add(label),
    switchTo: (pubkey: string) => personasBy(pasted('')).switchTo(pubkey, new AbortController().signal),
    /** Begins to bring the signer of the last time back. */
    bringBack: () =>
      createSignerReturn({
        account,
        clock,
        window: window as unknown as Window,
        takeAnswer: async () => false,
        bringBack: personasBy(pasted('')).bringBack,
        onFailure: () => said.push('The saved sign-in is of no use.'),
      }),
  };
}
