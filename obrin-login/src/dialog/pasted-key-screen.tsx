import type { VNode } from 'preact';
import { useEffect, useRef, useState } from 'preact/hooks';
import { isEncryptedNsec } from '../local-signer.ts';
import type { LoginWays, SignerSession } from '../login-types.ts';
import { PasswordField } from './password-field.tsx';

type PastedKeyProps = {
  readonly open: LoginWays['withPastedKey'];
  /** The button with which the person leaves. */
  readonly leave: VNode;
  readonly done: (session: SignerSession) => void;
};

type Note = { readonly kind: 'hint' | 'error'; readonly text: string };

export function PastedKeyScreen({ open, leave, done }: PastedKeyProps) {
  const form = useRef<HTMLFormElement>(null);
  const key = useRef<HTMLInputElement>(null);
  const password = useRef<HTMLInputElement>(null);
  const [encrypted, setEncrypted] = useState(false);
  const [busy, setBusy] = useState(false);
  const [note, setNote] = useState<Note | null>(null);

  // Whichever way the screen ends, no field keeps a secret.
  useEffect(() => {
    const fields = form.current;
    return () => fields?.reset();
  }, []);

  async function signIn(event: Event) {
    event.preventDefault();
    if (!key.current || busy) return;
    const text = key.current.value;
    if (!text.trim()) return setNote({ kind: 'hint', text: 'Please paste an nsec or ncryptsec.' });
    if (encrypted && !password.current?.value) {
      setNote({ kind: 'hint', text: 'This key is password-protected. Enter its password.' });
      return password.current?.focus();
    }

    setBusy(true);
    setNote({ kind: 'hint', text: 'Signing in…' });
    // Opening such a key keeps the page from drawing for a second.
    if (encrypted) await new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn)));
    if (!key.current) return;
    try {
      done(await open(text, password.current?.value ?? ''));
    } catch (error) {
      setBusy(false);
      setNote({ kind: 'error', text: problemText(error) });
    }
  }

  return (
    <form ref={form} onSubmit={signIn} noValidate>
      <h2 id="signInTitle">Paste private key</h2>
      <p>
        Your key stays in the memory of this window and is never saved. After a restart you paste it again to sign in.
      </p>
      <p class="sign-in-warning">Last-resort method — only paste keys you can afford to lose.</p>
      <div class="field">
        <label for="obrin-login-nsec-input">nsec, ncryptsec or hex key</label>
        <input
          ref={key}
          id="obrin-login-nsec-input"
          type="password"
          placeholder="nsec1… or ncryptsec1…"
          autocomplete="off"
          aria-describedby="obrin-login-nsec-status"
          onInput={({ currentTarget }) => {
            setEncrypted(isEncryptedNsec(currentTarget.value));
            setNote(null);
          }}
        />
      </div>
      {encrypted && <PasswordField field={password} />}
      <p id="obrin-login-nsec-status" class={`sign-in-note ${note?.kind ?? ''}`} role="status">
        {note?.text}
      </p>
      <div class="sheet-buttons">
        {leave}
        <button type="submit" class="primary" data-action="connect" disabled={busy}>
          Sign in
        </button>
      </div>
    </form>
  );
}

function problemText(error: unknown): string {
  const { message } = error as Error;
  return message === 'wrong-password-or-invalid-ncryptsec'
    ? '✗ Wrong password, or this is not a valid ncryptsec.'
    : `✗ ${message}`;
}
