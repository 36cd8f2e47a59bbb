/*
 * Takes the link of a remote signer, pasted or scanned, and connects to it. A scan only fills the
 * field; the button and the Enter key both lead to `connect`, which hands the connected signer to
 * `proveWith`. Camera and connection write to the same status line, so whichever speaks last is
 * what the person reads. The signal `left` goes along with the connection, and a failure after its
 * abort is not shown.
 */
import { useRef, useState } from 'preact/hooks';
import { cameraAvailable } from '../../../lib/qr/scan-qr-with-camera.ts';
import { showApprovalLink } from './approval-link.tsx';
import { CameraScan } from './camera-scan.tsx';
import { BackButton, failureOf, hint, type Note, Screen, type ScreenProps, StatusLine, useLeft } from './screen.tsx';

/** The signer has a minute, in which nothing would be seen to happen. */
const REMINDER_MS = 10_000;
const STILL_WAITING =
  'Waiting for your signer. Approve the connection there. Most links work only once: if this one was used before, copy a ' +
  'new one.';

export function BunkerScreen({ ways, page, back, proveWith }: ScreenProps) {
  const left = useLeft();
  const field = useRef<HTMLTextAreaElement>(null);
  const [note, setNote] = useState<Note | null>(null);
  const [connecting, setConnecting] = useState(false);
  const [scanning, setScanning] = useState(false);

  // `connecting` goes back to false on failure alone: after success the screen stays locked while
  // the proof is under way.
  async function connect() {
    const link = field.current?.value.trim();
    if (!link) return setNote(hint('Please paste a bunker URI.'));
    // Takes the camera away, so that no scan can change the field or the note during the attempt.
    setScanning(false);
    setConnecting(true);
    setNote(hint('Connecting…'));
    const stopReminder = ways.clock.later(() => setNote(hint(STILL_WAITING)), REMINDER_MS);
    try {
      const showApproval = (url: string) => {
        // Otherwise the reminder, due ten seconds after the start, would replace the approval
        // link.
        stopReminder();
        setNote(showApprovalLink(page, url));
      };
      const signer = await ways.connectBunker(link, { signal: left, showApproval });
      setNote(hint('Connected. Approve the sign-in in your signer.'));
      // Not awaited, so a proof that fails later does not come back to the `catch` below as a
      // failed connection.
      proveWith(signer, left);
    } catch (error) {
      if (left.aborted) return;
      setConnecting(false);
      setNote(failureOf(error));
    } finally {
      // Needed after a failure too, or the reminder would overwrite its message.
      stopReminder();
    }
  }

  const takeScanned = (link: string) => {
    setScanning(false);
    if (!field.current) return;
    field.current.value = link;
    field.current.focus();
  };

  return (
    <Screen
      title="Paste bunker URI"
      buttons={
        <>
          <BackButton back={back} />
          {cameraAvailable(page) && !scanning && (
            <button type="button" data-action="scan" disabled={connecting} onClick={() => setScanning(true)}>
              Scan QR
            </button>
          )}
          <button type="button" class="primary" data-action="connect" disabled={connecting} onClick={connect}>
            Connect
          </button>
        </>
      }
    >
      <p>Connect to your NIP-46 bunker (Brindlecot, nsecBunker, Amber, or any compatible signer).</p>
      <div class="field">
        <label for="obrin-login-bunker-input">Bunker URI</label>
        <textarea
          ref={field}
          id="obrin-login-bunker-input"
          class="sign-in-link"
          rows={3}
          placeholder="bunker://..."
          autocomplete="off"
          autocapitalize="off"
          spellcheck={false}
          aria-describedby="obrin-login-bunker-status"
          onKeyDown={(event) => {
            // A link has no lines.
            if (event.key !== 'Enter') return;
            event.preventDefault();
            // Disabling the button does not stop the Enter key, which could otherwise begin a
            // second connection.
            if (!connecting) void connect();
          }}
        />
      </div>
      {scanning && <CameraScan onLink={takeScanned} say={setNote} stop={() => setScanning(false)} />}
      <StatusLine id="obrin-login-bunker-status" note={note} />
    </Screen>
  );
}
