import type { VNode } from 'preact';
import { useEffect, useState } from 'preact/hooks';
import type { LoginWays, SignerSession } from '../login-types.ts';

type ExtensionProps = {
  readonly ask: LoginWays['withExtension'];
  /** The button with which the person leaves. */
  readonly leave: VNode;
  readonly done: (session: SignerSession) => void;
};

export function ExtensionScreen({ ask, leave, done }: ExtensionProps) {
  const [problem, setProblem] = useState<string | null>(null);

  // Asked once each time the screen opens.
  useEffect(() => {
    const left = new AbortController();
    ask(left.signal).then(
      (session) => (left.signal.aborted ? session.signer.close() : done(session)),
      (error) => left.signal.aborted || setProblem(`✗ ${error?.message ?? error}`),
    );
    return () => left.abort();
  }, []);

  return (
    <div class="sheet-body">
      <h2 id="signInTitle">Waiting for your extension</h2>
      <p>Approve the sign-in in your browser extension. Some ask twice: to connect, and to sign the login proof.</p>
      <p class={problem ? 'error' : 'hint'} role="status">
        {problem ?? 'Waiting for your extension…'}
      </p>
      <div class="sheet-buttons">{leave}</div>
    </div>
  );
}
