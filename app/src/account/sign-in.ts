import type { LoginStorage } from '../../../obrin-login/src/login-storage.ts';
import type { SignerSession } from '../../../obrin-login/src/login-types.ts';
import { leaveName, takeGuestName } from '../records/person-name.ts';
import type { Status } from '../shell/status-line.ts';
import type { Account, AccountContext } from './account-context.ts';
import type { OpenRooms } from './open-rooms.ts';
import type { OwnRecords } from './own-records.ts';
import type { PageLogin } from './page-login.ts';
import { shortNpub } from './short-npub.ts';

export type SignInNeeds = {
  readonly account: AccountContext;
  /** Keeps the sign-in for the next start. */
  readonly storage: LoginStorage;
  readonly login: PageLogin;
  readonly records: Pick<OwnRecords, 'current'>;
  readonly rooms: Pick<OpenRooms, 'leave'>;
  readonly say: (status: Status) => void;
};

const CANNOT_SIGN =
  'Your identity was approved, but a signing connection was not established. Quendle needs your signer to approve ' +
  'joining rooms and sending private invitations. If you used My Obrin, turn on Bunker in its security settings and ' +
  'keep Obrin open, then try again. You can also connect using a signer QR code, a bunker URI or a browser extension.';

/**
 * Gives the new account, or null when the person gave up or another sign-in is still open. Fails when something must be
 * done first.
 */
export function createSignIn({ account, storage, login, records, rooms, say }: SignInNeeds) {
  const checkFree = () => {
    const first = account.firstToDo();
    if (first) throw new Error(`${first} before changing your Nostr account.`);
  };

  return async (): Promise<Account | null> => {
    const signedIn = await account.exclusively(async () => {
      checkFree();
      const before = account.remembered;
      const session = await login(storage, (session) => {
        checkCanSign(session);
        checkFree();
      });
      if (!session) return null;
      // a link from outside may have opened one meanwhile
      const comeBack = account.isInRoom ? await rooms.leave() : null;
      const signerBefore = account.current?.signer;
      if (before && before.pubkey !== session.pubkey) leaveName(records.current(), before.pubkey);
      takeGuestName(records.current(), session.pubkey);
      await account.replace(session);
      await signerBefore?.close();
      say(greeting(session.pubkey, before?.pubkey));
      comeBack?.();
      return account.current;
    });
    return signedIn ?? null;
  };
}

/** Some signers only say who the person is. */
export function checkCanSign({ signer }: SignerSession): void {
  if (!signer.capabilities.canSignEvents) throw new Error(CANNOT_SIGN);
}

/** Whoever has two keys may have picked the other one, and would wonder where their rooms are. */
const greeting = (pubkey: string, before = pubkey): Status =>
  pubkey === before
    ? { kind: 'done', text: 'Signed in.' }
    : {
        kind: 'problem',
        text:
          `Signed in as ${shortNpub(pubkey)}. Last time this was ${shortNpub(before)}. ` +
          'Rooms that only that account has are not here. To get them back, sign in with it again.',
      };
