/*
 * Signs in with a private key typed or pasted into a form. Each input decides anew whether the
 * text is an encrypted key, and only then is a password field shown. Submitting checks that the
 * fields are filled, hands their contents to withPastedKey and passes the session to done. A
 * failure is shown on the same screen, where the form can be sent again. The key and password are
 * read from the elements and never put into component state.
 */
import { useLayoutEffect, useRef, useState } from 'preact/hooks';
import { isEncryptedNsec } from '../local-signer.ts';
import { PasswordField } from './password-field.tsx';
import { BackButton, failureOf, hint, type Note, Screen, type ScreenProps, StatusLine } from './screen.tsx';

export function PastedKeyScreen({ ways, back, done }: ScreenProps) {
  const form = useRef<HTMLFormElement>(null);
  const key = useRef<HTMLTextAreaElement>(null);
  const password = useRef<HTMLInputElement>(null);
  const [encrypted, setEncrypted] = useState(false);
  const [busy, setBusy] = useState(false);
  const [note, setNote] = useState<Note | null>(null);

  // Whichever way the screen ends, no field keeps a secret.
  useLayoutEffect(() => {
    // Taken while the form is mounted, because the ref may already be empty when the cleanup runs.
    const fields = form.current;
    return () => fields?.reset();
  }, []);

  async function signIn(event: Event) {
    // Otherwise the browser would submit the form itself and load a page.
    event.preventDefault();
    // The disabled button is not enough: Enter in the key field calls requestSubmit, which still
    // fires a submit event.
    if (!key.current || busy) return;
    const text = key.current.value;
    if (!text.trim()) return setNote(hint('Please paste an nsec or ncryptsec.'));
    if (encrypted && !password.current?.value) {
      setNote(hint('This key is password-protected. Enter its password.'));
      return password.current?.focus();
    }

    setBusy(true);
    setNote(hint('Signing in…'));
    // Opening such a key keeps the page from drawing for a second.
    if (encrypted) await new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn)));
    // The person may have left during the pause above. The ref is then null, and the key is not
    // opened.
    if (!key.current) return;
    try {
      // Without a password field the password is an empty string. After success busy stays set, as
      // done ends the dialog.
      done(await ways.withPastedKey(text, password.current?.value ?? ''));
    } catch (error) {
      setBusy(false);
      setNote(failureOf(error));
    }
  }

  return (
    <form ref={form} noValidate onSubmit={signIn}>
      <Screen
        title="Paste private key"
        buttons={
          <>
            <BackButton back={back} />
            <button type="submit" class="primary" data-action="connect" disabled={busy}>
              Sign in
            </button>
          </>
        }
      >
        <p>
          Your key stays in the memory of this window and is never saved. After a restart you paste it again to sign in.
        </p>
        <p class="sign-in-warning">Last-resort method — only paste keys you can afford to lose.</p>
        <p>
          Prefer a browser extension or a bunker link for any key with real value. The password of a protected key
          (ncryptsec1…) is not kept.
        </p>
        <div class="field">
          <label for="obrin-login-nsec-input">nsec, ncryptsec or hex key</label>
          {/* Browsers offer to save what stands in a password field, and sync it. */}
          <textarea
            ref={key}
            id="obrin-login-nsec-input"
            class="sign-in-link"
            style="-webkit-text-security: disc"
            rows={2}
            placeholder="nsec1… or ncryptsec1…"
            autocomplete="off"
            autocapitalize="off"
            autocorrect="off"
            spellcheck={false}
            aria-describedby="obrin-login-nsec-status"
            onKeyDown={(event) => {
              // A key has no lines.
              if (event.key !== 'Enter') return;
              event.preventDefault();
              // Unlike submit(), this fires the submit event, so signIn runs as it does for the
              // button.
              form.current?.requestSubmit();
            }}
            onInput={({ currentTarget }) => {
              setEncrypted(isEncryptedNsec(currentTarget.value));
              // An earlier complaint was about the old text.
              setNote(null);
            }}
          />
        </div>
        {encrypted && <PasswordField field={password} />}
        <StatusLine id="obrin-login-nsec-status" note={note} />
      </Screen>
    </form>
  );
}
