/*
 * Shows the camera's picture and passes on the first text that is a bunker link. The parent owns
 * the status line and decides whether this is shown: it gets notes through `say`, the link through
 * `onLink`, and `stop` when the camera fails or the person ends the scan.
 */
import { useEffect, useRef } from 'preact/hooks';
import { scanQrWithCamera } from '../../../lib/qr/scan-qr-with-camera.ts';
import { isBunkerUri } from '../remote/signer-links.ts';
import { failure, failureOf, hint, type Note, useLeft } from './screen.tsx';

type CameraScanProps = {
  readonly onLink: (link: string) => void;
  readonly say: (note: Note) => void;
  readonly stop: () => void;
};

/** Reads the link of a remote signer. The camera runs as long as this is on the screen. */
export function CameraScan({ onLink, say, stop }: CameraScanProps) {
  const left = useLeft();
  const view = useRef<HTMLVideoElement>(null);

  useEffect(() => {
    if (!view.current) return;
    const onText = (text: string) => {
      // Another code does not end the scan; the person can go on to show the right one.
      if (!isBunkerUri(text)) return say(failure('That QR is not a supported pairing URI.'));
      say(hint('QR code scanned.'));
      onLink(text);
    };
    say(hint('Point your camera at a QR code...'));
    scanQrWithCamera({ view: view.current, signal: left, onText }).catch((error) => {
      // Once this has left the screen, the end of the scan is no failure to report.
      if (left.aborted) return;
      say(failureOf(error));
      stop();
    });
  }, []);

  return (
    <div id="obrin-login-bunker-scan" class="sign-in-camera">
      <video ref={view} muted playsInline aria-label="What the camera sees" />
      <button
        type="button"
        data-action="stop-scan"
        onClick={() => {
          say(hint('QR scan stopped.'));
          stop();
        }}
      >
        Stop scan
      </button>
    </div>
  );
}
