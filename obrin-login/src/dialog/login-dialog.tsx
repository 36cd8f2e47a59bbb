/*
 * Puts a modal sign-in dialog over a page and gives back a promise of its outcome. Requests for
 * the same document share a queue, so a second one waits until the first dialog has settled.
 * Inside, a small Preact component shows either the choice of methods or the screen of the chosen
 * method. The screens end the dialog through the callbacks they are given, which take the dialog
 * down before the promise settles.
 */
import { type FunctionComponent, render } from 'preact';
import { useState } from 'preact/hooks';
import { createTurns, type InTurn } from '../../../lib/flow/turns.ts';
import type { LoginDialog, LoginMethod, LoginWays, SignerSession } from '../login-types.ts';
import type { Signer } from '../signer.ts';
import { AndroidScreen } from './android-screen.tsx';
import { BunkerScreen } from './bunker-screen.tsx';
import { dialogKeys } from './dialog-keys.ts';
import { ExtensionScreen } from './extension-screen.tsx';
import { MethodChooser } from './method-chooser.tsx';
import { NostrConnectScreen } from './nostrconnect-screen.tsx';
import { PastedKeyScreen } from './pasted-key-screen.tsx';
import type { ScreenProps } from './screen.tsx';
import { SignerAppScreen } from './signer-app-screen.tsx';

/** The dialogs of each page. Their elements carry fixed ids, so one is open at a time. */
const queues = new WeakMap<Document, InTurn>();

/** Asks in a dialog of its own over the page, after the one that is already open. */
export const loginDialog =
  (page: Document): LoginDialog =>
  (ways) => {
    // The queue belongs to the document and not to this closure, so two separate calls of
    // loginDialog for one page still take turns.
    const inTurn = queues.get(page) ?? createTurns();
    queues.set(page, inTurn);
    return inTurn(() => ask(page, ways));
  };

/**
 * Resolves with a session, or with null when the person leaves, and rejects when a connected
 * signer fails to give its proof.
 */
const ask = (page: Document, ways: LoginWays) =>
  new Promise<SignerSession | null>((resolve, reject) => {
    const dialog = page.createElement('dialog');
    dialog.id = 'obrin-login-dialog';
    dialog.className = 'sheet';
    dialog.setAttribute('aria-labelledby', 'obrin-login-heading');
    page.body.append(dialog);

    const stopKeys = dialogKeys(dialog);
    const open = new AbortController();
    // The listeners go first, because dialog.close() fires a close event of its own that would
    // otherwise call finish again. Drawing null unmounts the screen, which runs its cleanups,
    // before the element is removed.
    const end = () => {
      open.abort();
      stopKeys();
      render(null, dialog);
      dialog.close();
      dialog.remove();
    };
    const finish = (session: SignerSession | null) => {
      end();
      resolve(session);
    };
    const fail = (error: unknown) => {
      end();
      reject(error);
    };
    // Escape, or the page itself, which may have to end a sign-in.
    for (const ending of ['cancel', 'close']) {
      dialog.addEventListener(ending, () => finish(null), { signal: open.signal });
    }

    render(<Login ways={ways} page={page} finish={finish} fail={fail} />, dialog);
    // Comes after append and render: showModal throws for a dialog outside the page, and it picks
    // the element to focus from what is already inside.
    dialog.showModal();
  });

type LoginProps = {
  readonly ways: LoginWays;
  readonly page: Document;
  readonly finish: (session: SignerSession | null) => void;
  readonly fail: (error: unknown) => void;
};

function Login({ ways, page, finish, fail }: LoginProps) {
  const [method, choose] = useState<LoginMethod | null>(ways.preferredMethod ?? null);
  const cancel = () => finish(null);
  if (!method) return <MethodChooser ways={ways} choose={choose} cancel={cancel} />;

  const proveWith = async (signer: Signer, left: AbortSignal) => {
    try {
      const session = await ways.prove(signer, left);
      // The proof can arrive after the person has gone back. Nobody takes that session any more,
      // so its signer is closed instead of ending a dialog that now shows something else.
      if (left.aborted) await session.signer.close();
      else finish(session);
    } catch (error) {
      if (!left.aborted) fail(error);
    }
  };
  // With a preferred method the chooser was never shown, so going back means leaving.
  const back = () => (ways.preferredMethod ? cancel() : choose(null));
  const Shown = SCREENS[method];
  return <Shown ways={ways} page={page} back={back} cancel={cancel} done={finish} proveWith={proveWith} />;
}

const SCREENS: Readonly<Record<LoginMethod, FunctionComponent<ScreenProps>>> = {
  nip07: ExtensionScreen,
  amber: AndroidScreen,
  'remote-obrin': (props) => <SignerAppScreen {...props} sameDevice={false} />,
  'local-obrin': (props) => <SignerAppScreen {...props} sameDevice />,
  bunker: BunkerScreen,
  nostrconnect: NostrConnectScreen,
  nsec: PastedKeyScreen,
};
