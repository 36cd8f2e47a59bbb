/*
 * Draws the sign-in page and resolves with a session once someone has signed in. `draw` renders
 * everything from `problem`, `isBusy`, the invitation and the connection, so whatever changes one
 * of these has to call it again. A failed or abandoned login leads back to the same page, which is
 * why the promise never rejects for it. `Card` also frames the question about the key backup.
 */
import { type ComponentChildren, render } from 'preact';
import { createLife } from '../../../lib/flow/life.ts';
import { messageOf } from '../../../lib/message-of.ts';
import type { SignerSession } from '../../../obrin-login/src/login-types.ts';
import { WHERE_KEYS_COME_FROM } from '../../../obrin-login/src/ways-without-signer-app.ts';
import { BoardMark } from '../boards/board-mark.tsx';
import type { Invitation } from '../boards/invitation.ts';
import { entitle } from '../words/window-title.ts';
import type { SignerAccess } from './access.ts';

const OFFLINE =
  'You’re offline. Browser extensions and pasted keys still work; signers on another device need a connection.';

type SignInNeeds = {
  readonly root: HTMLElement;
  readonly access: Pick<SignerAccess, 'login'>;
  /** The reason why the person is no longer signed in. */
  readonly problem: string;
  /** Whether the sign-in leads to an application that gives people a key. */
  readonly makesKeys: boolean;
  /** The board to whose link the person has come. */
  invitation(): Invitation | null;
};

/** Shows the sign-in screens until a person has signed in. */
export function untilSignedIn({ root, access, makesKeys, invitation, ...first }: SignInNeeds): Promise<SignerSession> {
  const { ownerDocument: document } = root;
  const window = document.defaultView as Window;
  const shown = createLife();
  // Starts as the reason for being signed out, and is replaced by the message of the latest failed
  // attempt.
  let { problem } = first;
  let isBusy = false;

  function draw(): void {
    const invited = invitation();
    entitle(document, invited ? `Join ${invited.name ?? 'a board'}` : 'Sign in');
    render(
      <Card>
        {invited ? <Invited {...invited} /> : <Welcome />}
        <button class="primary" type="button" aria-disabled={isBusy} onClick={() => void signIn()}>
          {invited ? 'Sign in to join' : 'Sign in to start'}
        </button>
        <p class="door-problem" role="alert">
          {problem}
        </p>
        {!window.navigator.onLine && <p>{OFFLINE}</p>}
        <p>{makesKeys ? 'New to Nostr? The sign-in window can make you a key.' : WHERE_KEYS_COME_FROM}</p>
      </Card>,
      root,
    );
  }

  // Replaced by the promise at the end, whose executor runs at once, before anyone can click.
  let signedIn = (_session: SignerSession) => {};

  async function signIn(): Promise<void> {
    // `aria-disabled` doesn't stop clicks, so a second one has to be turned away here.
    if (isBusy) return;
    [isBusy, problem] = [true, ''];
    draw();
    try {
      const session = await access.login();
      // Leaves `isBusy` set, so no other login starts from this page. Null means the person gave
      // up: the button works again and no problem is shown.
      if (session) return signedIn(session);
    } catch (error) {
      console.warn('boards: nobody is signed in:', error);
      problem = messageOf(error);
    }
    isBusy = false;
    draw();
  }

  // Going on or off line changes the hint about signers, and a new hash may bring another
  // invitation. The listeners hang on the signal of `shown`, which is closed at sign-in so that
  // they don't draw over what comes next.
  for (const event of ['online', 'offline', 'hashchange']) {
    window.addEventListener(event, draw, { signal: shown.signal });
  }
  // what stood there while the page was loading
  root.replaceChildren();
  draw();
  root.querySelector('button')?.focus();
  return new Promise((resolve) => {
    signedIn = (session) => {
      void shown.close();
      resolve(session);
    };
  });
}

const Welcome = () => (
  <>
    <h1>Make a board, then send the link.</h1>
    <p>Cards and checklists for your family, friends or team. Only the people you invite can read them.</p>
  </>
);

/**
 * An invitation may come without a name: the mark then gets empty text and the heading speaks of
 * "a board".
 */
const Invited = ({ name }: Pick<Invitation, 'name'>) => (
  <>
    <BoardMark name={name ?? ''} />
    <h1>{name ? `You’re invited to ${name}` : 'You’re invited to a board'}</h1>
    <p>Cards and checklists shared between the people in this board.</p>
  </>
);

/** A card in the middle of an empty page. */
export const Card = ({ children }: { readonly children: ComponentChildren }) => (
  <section class="door">
    <div class="door-card">{children}</div>
  </section>
);
