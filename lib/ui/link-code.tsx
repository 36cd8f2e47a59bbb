import { useLayoutEffect, useRef, useState } from 'preact/hooks';
import { drawQrCanvas } from '../qr/draw-qr-canvas.ts';
import { encodeQr } from '../qr/encode-qr.ts';
import { isForProgram } from './copy-link.ts';

type LinkCodeProps = {
  readonly link: string;
  /** What it leads to lies here, and no other computer finds it. */
  readonly isOnThisComputer?: boolean;
  /** Null where something else says what to do with it. */
  readonly note?: string | null;
};

/** A link as a code to scan. It stands beside the link itself, which is shown alone when it is too long for a code. */
export function LinkCode(props: LinkCodeProps) {
  if (props.isOnThisComputer) return <OnlyHere />;
  return isForProgram(props.link) ? <p class="hint">{NO_ADDRESS}</p> : <Code {...props} />;
}

const OnlyHere = () => (
  <p class="hint">
    Only windows on this computer can open this link. Start Quendle with <code>npm start -- --online</code> to reach
    others.
  </p>
);

const NO_ADDRESS =
  'For phones and browsers your group needs an address of its own. The file docs/own-address.md in Quendle’s folder says how to get one.';

function Code({ link, note = 'Scan this with your phone.' }: LinkCodeProps) {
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
