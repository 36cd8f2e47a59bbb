import { useLayoutEffect, useRef, useState } from 'preact/hooks';
import { drawQrCanvas } from '../qr/draw-qr-canvas.ts';
import { encodeQr } from '../qr/encode-qr.ts';

type LinkCodeProps = {
  readonly link: string;
  /** Null where the instruction stands elsewhere. */
  readonly note?: string | null;
};

/** A link as a code to scan. It stands beside the link itself, which is shown alone when it is too long for a code. */
export function LinkCode({ link, note = 'Scan this with your phone.' }: LinkCodeProps) {
  const code = useRef<HTMLCanvasElement>(null);
  const [hasFailed, setFailed] = useState(false);
  useLayoutEffect(() => {
    try {
      if (code.current) drawQrCanvas(code.current, encodeQr(link, 'L'));
      setFailed(false);
    } catch (error) {
      console.warn('A link could not be drawn as a code:', error);
      setFailed(true);
    }
  }, [link]);

  return (
    <>
      <canvas class="link-code" ref={code} role="img" aria-label="The link as a code to scan" hidden={hasFailed} />
      {(hasFailed || note) && (
        <p class="hint link-code-note">
          {hasFailed ? 'This link is too long for a code. Send the link itself.' : note}
        </p>
      )}
    </>
  );
}
