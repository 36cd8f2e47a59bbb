/*
 * Pairs with a remote signer by showing a link as a QR code and as text to copy. Pairing starts
 * once, when the screen mounts, and reports back through callbacks that set the link and the
 * status note. When a signer is there, it is handed to proveWith together with the signal of this
 * screen, and the dialog takes over from there. Leaving the screen aborts that signal, which
 * covers both the pairing and the proof.
 */
import { useEffect, useRef, useState } from 'preact/hooks';
import { copyField } from '../../../lib/ui/copy-field.ts';
import { showApprovalLink } from './approval-link.tsx';
import { LoginQr } from './login-qr.tsx';
import { nostrConnectStatusText } from './nostrconnect-status.ts';
import {
  failure,
  failureOf,
  hint,
  type Note,
  type ScreenProps,
  StatusLine,
  useLeft,
  WaitingScreen,
} from './screen.tsx';

export function NostrConnectScreen({ ways, page, back, cancel, proveWith }: ScreenProps) {
  const left = useLeft();
  const [link, showLink] = useState<string | null>(null);
  const [note, setNote] = useState<Note>(hint('Waiting for signer to connect…'));

  useEffect(() => {
    let paired = false;
    // The relays connected at the moment. With two connected, losing the first leaves one in the
    // set and the note stays as it is; losing the second leaves none and the failure is shown.
    const reached = new Set<string | undefined>();
    ways
      .pairSigner({
        signal: left,
        showLink,
        onStatus(status) {
          const text = nostrConnectStatusText(status);
          const lost = status.type === 'error' && status.phase === 'relay';
          if (status.type === 'relay-connected') reached.add(status.relay);
          // Must come before the check below, which asks whether a relay is left without this one.
          if (lost) reached.delete(status.relay);
          // One relay is enough. And the link to the approval page says more than that there is one.
          if (!text || paired || (lost && reached.size > 0) || status.type === 'auth-url') return;
          setNote(status.type === 'error' || status.type === 'timeout' ? failure(text) : hint(text));
        },
        showApproval: (url) => setNote(showApprovalLink(page, url)),
      })
      .then(
        (signer) => {
          // Set before the note, so that late relay reports no longer overwrite it.
          paired = true;
          setNote(hint('Connected. Approve the sign-in in your signer.'));
          proveWith(signer, left);
        },
        (error) => left.aborted || setNote(failureOf(error)),
      );
  }, []);

  return (
    <WaitingScreen title="Connect a Nostr signer" back={back} cancel={cancel}>
      <p>
        Scan this code with your signer (Amber, Keychat...) or paste the URI there. It answers over{' '}
        {link && new URL(link).searchParams.getAll('relay').length > 1 ? 'your relays' : 'your relay'}.
      </p>
      {link && <PairingLink link={link} say={setNote} clock={ways.clock} />}
      <StatusLine id="obrin-login-nc-status" note={note} />
    </WaitingScreen>
  );
}

type PairingLinkProps = {
  readonly link: string;
  readonly say: (note: Note) => void;
  readonly clock: ScreenProps['ways']['clock'];
};

/**
 * Also marks the idle state of the button: the effect below starts a timer only while the label
 * differs from it.
 */
const COPY = 'Copy URI';

function PairingLink({ link, say, clock }: PairingLinkProps) {
  const field = useRef<HTMLInputElement>(null);
  const [button, setButton] = useState(COPY);
  // Puts the label back after two seconds. What clock.later returns serves as the effect's
  // cleanup, run when the label changes again or the screen goes.
  useEffect(() => (button === COPY ? undefined : clock.later(() => setButton(COPY), 2_000)), [button]);

  const copy = async () => {
    if (!field.current) return;
    // When copying does not succeed, the button and the note both ask the person to copy by hand.
    if (await copyField(field.current)) return setButton('Copied ✓');
    setButton('URI selected');
    say(hint('URI selected. Copy it manually if needed.'));
  };

  return (
    <div class="sign-in-pairing">
      <LoginQr id="obrin-login-nc-qr" text={link} quietZone={2} />
      <div class="with-button">
        <input
          ref={field}
          id="obrin-login-nc-uri"
          class="sign-in-link"
          aria-label="NostrConnect URI"
          readOnly
          autocomplete="off"
          autocapitalize="off"
          spellcheck={false}
          value={link}
          onFocus={(event) => event.currentTarget.select()}
          onClick={(event) => event.currentTarget.select()}
        />
        <button type="button" data-action="copy" onClick={copy}>
          {button}
        </button>
      </div>
    </div>
  );
}
