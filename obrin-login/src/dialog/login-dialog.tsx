import { render } from 'preact';
import { useEffect, useState } from 'preact/hooks';
import type { LoginDialog, LoginWays, SignerSession } from '../login-types.ts';
import type { SignerMethod } from '../signer.ts';
import { ExtensionScreen } from './extension-screen.tsx';
import { MethodChooser } from './method-chooser.tsx';
import { PastedKeyScreen } from './pasted-key-screen.tsx';

/** Draws into a dialog of the page's own markup, whose label is the element `signInTitle`. */
export const loginDialog =
  (element: HTMLDialogElement): LoginDialog =>
  (ways) =>
    new Promise((resolve) => {
      let result: SignerSession | null = null;
      const finish = (session: SignerSession | null) => {
        result = session;
        element.close();
      };
      // Escape closes the dialog by itself.
      element.addEventListener(
        'close',
        () => {
          render(null, element);
          resolve(result);
        },
        { once: true },
      );
      render(<Login ways={ways} dialog={element} finish={finish} />, element);
      element.showModal();
    });

type LoginProps = {
  readonly ways: LoginWays;
  readonly dialog: HTMLDialogElement;
  readonly finish: (session: SignerSession | null) => void;
};

function Login({ ways, dialog, finish }: LoginProps) {
  const [method, choose] = useState<SignerMethod | null>(ways.hasExtension ? null : 'nsec');
  // Each screen replaces the button that had the focus.
  useEffect(() => dialog.querySelector<HTMLElement>('input, button')?.focus(), [method]);

  const cancel = (
    <button type="button" data-action="cancel" onClick={() => finish(null)}>
      Cancel
    </button>
  );
  const back = (
    <button type="button" data-action="back" onClick={() => choose(null)}>
      ← Back
    </button>
  );
  // Without an extension there is nothing to choose, and so nothing to go back to.
  const leave = ways.hasExtension ? back : cancel;

  if (method === 'nip07') return <ExtensionScreen ask={ways.withExtension} leave={leave} done={finish} />;
  if (method === 'nsec') return <PastedKeyScreen open={ways.withPastedKey} leave={leave} done={finish} />;
  return <MethodChooser appName={ways.appName} choose={choose} leave={cancel} />;
}
