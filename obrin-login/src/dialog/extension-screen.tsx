/*
 * Asks the browser extension for a session as soon as it is shown, and counts the seconds
 * meanwhile. The count starts over when `onKnown` reports that the extension's signature is what
 * remains. Success goes to `done`; a failure stays readable for a moment, then leads back to the
 * choice.
 */
import { useEffect, useState } from 'preact/hooks';
import { every } from '../../../lib/flow/clock.ts';
import { failureOf, hint, type Note, type ScreenProps, StatusLine, useLeft, WaitingScreen } from './screen.tsx';

/** How long a failure can be read before the choice of ways comes back. */
const READING_MS = 2_500;

export function ExtensionScreen({ ways, back, cancel, done }: ScreenProps) {
  const left = useLeft();
  const [note, setNote] = useState<Note>(hint('Connecting…'));

  // Asked once each time the screen opens.
  useEffect(() => {
    let [waitingFor, seconds] = ['your extension', 0];
    const stopCounting = every(ways.clock, 1000, () => {
      seconds++;
      setNote(hint(`Waiting for ${waitingFor} (${seconds}s)…`));
    });
    const onKnown = () => {
      [waitingFor, seconds] = ['signature approval', 0];
      setNote(hint('Waiting for signature approval…'));
    };
    let stopReading = () => {};
    // The extension may answer after the person has left; nobody would take that session, so its
    // signer is closed.
    ways.withExtension(left, onKnown).then(
      (session) => (left.aborted ? session.signer.close() : done(session)),
      (error) => {
        if (left.aborted) return;
        // The next tick would write the waiting text over the failure.
        stopCounting();
        setNote(failureOf(error));
        stopReading = ways.clock.later(back, READING_MS);
      },
    );
    return () => {
      stopCounting();
      // Without this, a person who leaves while the failure is shown would be sent back a second
      // time later.
      stopReading();
    };
  }, []);

  return (
    <WaitingScreen title="Waiting for your extension" back={back} cancel={cancel}>
      <p>
        Approve the sign-in prompt in skorl, Alby, nos2x, Ditto, or whichever NIP-07 extension you use. Some extensions
        ask once to connect and again to sign the login proof.
      </p>
      <StatusLine id="obrin-login-nip07-status" note={note} />
    </WaitingScreen>
  );
}
