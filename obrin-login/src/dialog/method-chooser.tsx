import type { VNode } from 'preact';
import type { SignerMethod } from '../signer.ts';

type ChooserProps = {
  readonly appName: string;
  readonly choose: (method: SignerMethod) => void;
  readonly leave: VNode;
};

const METHODS: readonly { readonly method: SignerMethod; readonly title: string; readonly hint: string }[] = [
  { method: 'nip07', title: 'Browser extension', hint: 'Your key stays in the extension.' },
  { method: 'nsec', title: 'Paste private key', hint: 'nsec or password-protected ncryptsec. Last resort.' },
];

export function MethodChooser({ appName, choose, leave }: ChooserProps) {
  return (
    <div class="sheet-body">
      <h2 id="signInTitle">Sign in to {appName}</h2>
      <p>Choose how you want to sign in. Your keys never leave your control.</p>
      {METHODS.map(({ method, title, hint }) => (
        <button key={method} type="button" class="sign-in-method" data-choice={method} onClick={() => choose(method)}>
          <strong>{title}</strong>
          <span class="hint">{hint}</span>
        </button>
      ))}
      <div class="sheet-buttons">{leave}</div>
    </div>
  );
}
