import { createMemoryStore } from '../../../lib/storage/memory-store.ts';
import type { Question } from '../../../lib/ui/action-dialog.tsx';
import type { DialogQueue } from '../../../lib/ui/dialog-queue.ts';
import { type LoginStorage, OBRIN_LOGIN_KEYS } from '../../../obrin-login/src/login-storage.ts';
import type { SignerSession } from '../../../obrin-login/src/login-types.ts';
import { OtherKeyError } from '../../../obrin-login/src/other-key-error.ts';
import { personName } from '../records/person-name.ts';
import type { Status } from '../shell/status-line.ts';
import type { Account, AccountContext } from './account-context.ts';
import type { OpenRooms } from './open-rooms.ts';
import type { OwnRecords } from './own-records.ts';
import type { PageLogin } from './page-login.ts';
import {
  capturePersonaConnection,
  isSameSession,
  type PersonaConnection,
  removeLoginKeys,
  sessionStorageOf,
} from './persona-connection.ts';
import { checkCanSign } from './sign-in.ts';
import type { SignerPersonas } from './signer-personas.ts';

export type PersonaNeeds = {
  readonly account: AccountContext;
  readonly personas: SignerPersonas;
  readonly records: OwnRecords;
  /** Holds the sign-in that was made before there were personas. */
  readonly storage: LoginStorage;
  readonly login: PageLogin;
  /** Signs in again by what the storage holds of this account. */
  restore(storage: LoginStorage, whose: string | null): Promise<SignerSession | null>;
  readonly rooms: OpenRooms;
  readonly dialogs: Pick<DialogQueue, 'confirmAction'>;
  /** Of the page. */
  readonly origin: string;
  readonly say: (status: Status) => void;
};

const LEAVE_CALL: Question = {
  title: 'Leave the call and switch personas?',
  message: 'Switching ends this call and turns off your microphone and camera.',
  confirmLabel: 'Leave and switch',
};

const NOT_KEPT: Status = {
  kind: 'problem',
  text: 'You are signed in until this window closes. Quendle could not keep the connection to your signer.',
};

/** A persona whose signer is connected. */
type ConnectedPersona = {
  readonly session: SignerSession;
  /** Null for a pasted key, which is never kept. */
  readonly connection: PersonaConnection | null;
  /** The connection as it was kept, when the persona is not new. */
  readonly saved?: PersonaConnection;
};

export interface Personas {
  /** Asks for a new sign-in and goes on as that account. Null when the person gave up. */
  add(label: string): Promise<Account | null>;
  /**
   * Goes on as one of the kept accounts. Null when its signer does not answer, or nobody waits for it any more; 'stays' for
   * whoever would rather go on with their call.
   */
  switchTo(pubkey: string, signal: AbortSignal): Promise<Account | 'stays' | null>;
  /**
   * Connects the signer of whoever acts here. Null when it does not answer, or nobody is to be signed in; fails when asking
   * again is of no use.
   */
  bringBack(): Promise<SignerSession | null>;
}

export function createPersonas(needs: PersonaNeeds): Personas {
  const { account, personas, records, storage, rooms, origin } = needs;

  async function signInAnew(label: string): Promise<ConnectedPersona | null> {
    // so that a cancelled or failed sign-in leaves the one before as it is
    const fresh = createMemoryStore();
    const session = await needs.login(fresh, checkCanSign);
    if (!session) return null;
    return closingOnFailure(session, async () => {
      const connection = await capturePersonaConnection(fresh, session.pubkey, label, origin);
      if (!connection && session.method !== 'nsec') {
        throw new Error('Your signer did not return a connection Quendle could save.');
      }
      return { session, connection };
    });
  }

  async function reconnect(pubkey: string): Promise<ConnectedPersona | null> {
    const saved = await personas.connection(pubkey);
    if (!saved) return null;
    const copy = sessionStorageOf(saved);
    const session = await needs.restore(copy, pubkey);
    if (!session) return null;
    return closingOnFailure(session, async () => {
      const connection = await capturePersonaConnection(copy, pubkey, saved.label, origin);
      if (session.pubkey !== pubkey || !connection) throw new Error('The signer did not return the saved persona.');
      checkCanSign(session);
      return { session, connection, saved };
    });
  }

  const switchBy = async (connect: () => Promise<ConnectedPersona | null>): Promise<Account | 'stays' | null> => {
    const switched = await account.exclusively(async () => {
      const next = await connect();
      if (!next) return null;
      return closingOnFailure(next.session, async () => {
        if (await mayGoOnAs(next.session)) {
          await goOnAs(next);
          return account.current;
        }
        await next.session.signer.close();
        return 'stays';
      });
    });
    return switched ?? null;
  };

  const isSamePersona = ({ pubkey }: SignerSession) => records.arePersonal && account.remembered?.pubkey === pubkey;

  /** Closes the rooms in which the person is somebody else. False when they would rather go on with their call. */
  async function mayGoOnAs(session: SignerSession): Promise<boolean> {
    checkFree();
    if (isSamePersona(session) && !account.isInRoom) return true;
    if (rooms.isOnCall && !(await needs.dialogs.confirmAction(LEAVE_CALL))) return false;
    await rooms.leave();
    // what was being recorded there is kept only now
    checkFree();
    return true;
  }

  function checkFree(): void {
    const first = account.firstToDo();
    if (first) throw new Error(`${first} before switching personas.`);
  }

  async function goOnAs({ session, connection, saved }: ConnectedPersona): Promise<void> {
    const before = account.current;
    const stays = isSamePersona(session);

    const previous = records.arePersonal ? null : await connectionBefore();
    await account.replace(null);
    try {
      let isKept = true;
      if (connection && saved) await personas.select(saved, connection);
      else isKept = await keepNew(connection, previous);
      records.makePersonal();
      await account.replace(session);
      // last: until here, the next start may need it
      if (previous && isKept) await forgetSignInBefore(previous);
      needs.say(isKept ? { kind: 'done', text: stays ? 'Signed in.' : 'Persona switched.' } : NOT_KEPT);
    } catch (error) {
      // whoever was here goes on
      if (before) await account.resume(before);
      throw error;
    }
    await before?.signer.close();
  }

  /** A sign-in that cannot be kept is a sign-in all the same. */
  async function keepNew(connection: PersonaConnection | null, previous: PersonaConnection | null): Promise<boolean> {
    try {
      if (connection) await personas.add(connection, previous);
      else if (previous) await personas.add(previous);
      if (!connection) await personas.disconnect();
      return true;
    } catch (error) {
      console.warn('A persona could not be kept:', error);
      return false;
    }
  }

  /** The account that was here before there were personas becomes one of them. */
  async function connectionBefore(): Promise<PersonaConnection | null> {
    const { remembered } = account;
    if (!remembered) return null;
    const name = personName(records.current(), remembered.pubkey) ?? '';
    return capturePersonaConnection(storage, remembered.pubkey, name, origin).catch((error) => {
      console.warn('The sign-in of before could not be kept as a persona:', error);
      return null;
    });
  }

  /** Another window may have signed in anew since. */
  async function forgetSignInBefore({ session }: PersonaConnection): Promise<void> {
    const key = OBRIN_LOGIN_KEYS.authEvent;
    try {
      if ((await storage.get(key)) === session[key]) await removeLoginKeys(storage);
    } catch (error) {
      console.warn('The sign-in of before could not be removed:', error);
    }
  }

  /** Who was selected last, where neither this window nor the device says who acts here. */
  async function recallSelected(): Promise<void> {
    const { active, personas: saved } = (await personas.selection()) ?? {};
    const selected = saved?.find(({ pubkey }) => pubkey === active);
    await account.exclusively(async () => {
      // the person may have signed in by hand, or gone into a room
      if (selected && !account.remembered && !account.hasSignedOut && !account.isInRoom) account.recall(selected);
    });
  }

  return {
    async add(label) {
      const added = await switchBy(() => signInAnew(label));
      return added === 'stays' ? null : added;
    },
    switchTo: (pubkey, signal) => switchBy(() => unlessAborted(reconnect(pubkey).catch(nobodyForOtherKey), signal)),
    async bringBack() {
      if (account.hasSignedOut) return null;
      if (!records.arePersonal) return needs.restore(storage, account.remembered?.pubkey ?? null);
      if (!account.remembered) await recallSelected();
      const back = account.remembered && (await reconnect(account.remembered.pubkey));
      if (!back) return null;
      const { session, connection, saved } = back;
      // The signer may have moved to other relays.
      if (connection && saved && !isSameSession(connection, saved)) {
        await closingOnFailure(session, () => personas.renew(saved, connection));
      }
      return session;
    },
  };
}

/** Whoever picks a persona wants that one: a signer that speaks for another has not come. */
function nobodyForOtherKey(error: unknown): null {
  if (error instanceof OtherKeyError) return null;
  throw error;
}

/** A signer that comes too late is closed again. */
async function unlessAborted(
  connecting: Promise<ConnectedPersona | null>,
  signal: AbortSignal,
): Promise<ConnectedPersona | null> {
  const aborted = new Promise<null>((resolve) => {
    signal.addEventListener('abort', () => resolve(null), { once: true });
  });
  const first = await Promise.race([connecting, aborted]);
  if (!signal.aborted) return first;
  void connecting.then(
    (late) => late?.session.signer.close(),
    (error) => console.warn('A persona that nobody waited for did not come back:', error),
  );
  return null;
}

async function closingOnFailure<T>({ signer }: SignerSession, work: () => Promise<T>): Promise<T> {
  try {
    return await work();
  } catch (error) {
    await signer.close();
    throw error;
  }
}
