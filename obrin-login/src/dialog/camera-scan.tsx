import { useEffect, useRef } from 'preact/hooks';
import { scanQrWithCamera } from '../../../lib/qr/scan-qr-with-camera.ts';
import { problemText } from './problem-text.ts';
import { failure, hint, type Note, useLeft } from './screen.tsx';

type CameraScanProps = {
  readonly id: string;
  /** What the wanted link begins with, in small letters. */
  readonly scheme: string;
  readonly onLink: (link: string) => void;
  readonly say: (note: Note) => void;
  readonly stop: () => void;
};

/** The camera runs as long as this is on the screen. */
export function CameraScan({ id, scheme, onLink, say, stop }: CameraScanProps) {
  const left = useLeft();
  const view = useRef<HTMLVideoElement>(null);

  useEffect(() => {
    if (!view.current) return;
    const onText = (text: string) => {
      // Codes in capitals are smaller, so some signers write them.
      if (!text.toLowerCase().startsWith(scheme)) return say(failure('That QR is not a supported pairing URI.'));
      say(hint('QR code scanned.'));
      onLink(text);
    };
    say(hint('Point your camera at a QR code...'));
    scanQrWithCamera({ view: view.current, signal: left, onText }).catch((error) => {
      if (left.aborted) return;
      say(failure(problemText(error)));
      stop();
    });
  }, []);

  return (
    <div id={id} class="sign-in-camera">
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
