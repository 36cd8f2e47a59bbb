import type { ComponentChildren } from 'preact';
import type { Size } from '../../../camera/canvas-probe.ts';
import { Film } from '../../viewer/film.tsx';

type CaptureWindowProps = {
  readonly buttons: ComponentChildren;
  /** Null before the person has chosen one. */
  readonly captured: MediaStream | null;
  /** Of the picture, once it is there. */
  readonly size: Size | null;
  resized(size: Size): void;
  /** What to do first. */
  readonly hint: string;
  /** What lies over the picture. */
  readonly regions: ComponentChildren;
  /** Below it. */
  readonly children: ComponentChildren;
};

/** Shows the person what they have captured, so that they can say what others are to see of it. */
export const CaptureWindow = ({ buttons, captured, size, resized, hint, regions, children }: CaptureWindowProps) => (
  <main class="capture-window in-call">
    <header class="share-bar">{buttons}</header>
    <div class="share-viewport">
      {captured ? (
        <div class="shared-picture" style={{ '--aspect': size ? size.width / size.height : 16 / 9 }}>
          <Film
            picture={captured}
            resized={({ videoWidth: width, videoHeight: height }) => width > 0 && resized({ width, height })}
          />
          {size && regions}
        </div>
      ) : (
        <p class="hint">{hint}</p>
      )}
    </div>
    <footer>{children}</footer>
  </main>
);

/** As it is seen, in CSS pixels. */
export function pictureSize({ document }: Window): Size {
  const { clientWidth: width = 1, clientHeight: height = 1 } = document.querySelector('.shared-picture') ?? {};
  return { width, height };
}
