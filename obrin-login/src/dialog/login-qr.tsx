import { useEffect, useRef, useState } from 'preact/hooks';
import { drawQrCanvas } from '../../../lib/qr/draw-qr-canvas.ts';
import { encodeQr } from '../../../lib/qr/encode-qr.ts';

/** In pixels. Small enough for the dialog, large enough for a poor camera. */
const LOGIN_QR_SIZE = 360;

type LoginQrProps = { readonly id: string; readonly text: string; readonly quietZone: number };

const LABEL = 'Sign-in QR code. You can also use the sign-in link or URI beside it.';

/** The link beside it does the same, so nothing is shown in place of a code that cannot be drawn. */
export function LoginQr({ id, text, quietZone }: LoginQrProps) {
  const canvas = useRef<HTMLCanvasElement>(null);
  const [drawn, setDrawn] = useState(true);
  useEffect(() => {
    if (!canvas.current) return;
    try {
      // Nothing covers a part of a screen, and a code with less in it is read from further away.
      drawQrCanvas(canvas.current, encodeQr(text, 'L'), { quietZone, width: LOGIN_QR_SIZE, dark: '#111' });
      setDrawn(true);
    } catch (error) {
      console.warn('[obrin-login] This link has no QR code:', (error as Error).name);
      setDrawn(false);
    }
  }, [text]);
  return <canvas ref={canvas} id={id} class="sign-in-qr" role="img" aria-label={LABEL} hidden={!drawn} />;
}
