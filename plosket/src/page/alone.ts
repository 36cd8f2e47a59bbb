import { deviceLoginStorage } from '../../../lib/board/keys/login-storage.ts';
import { createBoardsAtSignOut } from '../../../lib/board/remove-from-device/boards-at-sign-out.ts';
import { openPlosketDatabase } from '../../../lib/board/store/open-database.ts';
import { createLife } from '../../../lib/flow/life.ts';
import { messageOf } from '../../../lib/message-of.ts';
import { createDialogQueue } from '../../../lib/ui/dialog-queue.ts';
import type { SignerSession } from '../../../obrin-login/src/login-types.ts';
import { readInvitation } from '../boards/invitation.ts';
import { isHeld } from '../boards/page-holds.ts';
import { createSignerAccess, SignInError } from '../sign-in/access.ts';
import { SIGNER_LABELS } from '../sign-in/judge.ts';
import { askForKeyBackup } from '../sign-in/key-backup.tsx';
import { createOwnPerson } from '../sign-in/own-person.ts';
import { untilSignedIn } from '../sign-in/screens.tsx';
import { type BoardsAppNeeds, type RunningBoards, startBoardsApp } from './boards-app.tsx';
import { captureInviteFragment } from './route.ts';

const UNFINISHED = 'Finish what you are writing on your board before signing out.';
const NOT_SIGNED_OUT = 'Sign-out did not complete. Your sign-in is kept so you can try again.';

/** The boards page without a chat page around it: people sign in here, and open links to boards by its own address. */
export async function startBoardsAlone(
  root: HTMLElement,
  needs: BoardsAppNeeds,
  signerApp: string | undefined,
): Promise<RunningBoards> {
  const { clock, relays: relayUrls } = needs;
  const { ownerDocument: document } = root;
  const window = document.defaultView as Window & typeof globalThis;
  let running: RunningBoards | null = null;
  let link = captureInviteFragment(window);
  window.addEventListener('hashchange', (event) => {
    const next = captureInviteFragment(window);
    if (next === null) return;
    link = next;
    if (!running) return;
    // the page shows where the link leads, and not the former address
    event.stopImmediatePropagation();
    running.openInvitation(next);
  });

  const database = await openPlosketDatabase();
  let isCurrent = true;
  database.onClosed(() => {
    isCurrent = false;
  });
  const boardsHere = createBoardsAtSignOut(clock);
  const access = createSignerAccess({
    window,
    storage: deviceLoginStorage(database, () => isCurrent),
    relayUrls,
    signerApp,
    hasBoards: async (person) => (await boardsHere.question(person)) !== null,
    clock,
    random: Math.random,
    openSocket: (url) => new WebSocket(url),
  });

  async function signIn(): Promise<SignerSession> {
    let problem = '';
    try {
      const session = await access.restore();
      if (session) return session;
    } catch (error) {
      console.warn('boards: nobody is signed in any more:', error);
      if (error instanceof SignInError) problem = messageOf(error);
    }
    return untilSignedIn({
      root,
      access,
      problem,
      makesKeys: signerApp !== undefined,
      invitation: () => (link === null ? null : readInvitation(link)),
    });
  }

  const session = await signIn();
  await askForKeyBackup({ root, database, session, nowMs: clock.nowMs });
  // the person's services last as long as the document
  const own = createOwnPerson(createLife(), session, access);
  const { person } = own;
  const dialogs = createDialogQueue(document);

  async function signOut(): Promise<void> {
    await running?.settled();
    if (running && isHeld(running.holds())) throw new Error(UNFINISHED);
    const question = await boardsHere.question(person.pubkey);
    const answer = question ? await dialogs.chooseAction(question) : 'confirm';
    if (answer === 'cancel') return;
    try {
      if (answer === 'alternative') await boardsHere.remove(person.pubkey);
      await access.logout(own.session);
    } catch (error) {
      throw new Error(NOT_SIGNED_OUT, { cause: error });
    }
    window.history.replaceState(null, '', '#/');
    window.location.reload();
  }

  const account = { signedInWith: SIGNER_LABELS[session.method], signOut };
  const boards = await startBoardsApp(root, { person, ...(link !== null && { invitation: link }) }, needs, account);
  running = boards;
  window.addEventListener('hashchange', () => {
    const { expiresAt = Number.POSITIVE_INFINITY } = own.session;
    // the next start says so, and asks who is there
    if (expiresAt < clock.nowMs() && !isHeld(boards.holds())) window.location.reload();
  });
  return boards;
}
