import type { ComponentChildren } from 'preact';
import { byPointer, CORNERS, type Corner, Grip, type Moves } from './grip.tsx';

export type ScreenFrameProps = {
  readonly class: string;
  readonly isOn?: boolean;
  readonly moves: Moves;
  /** What one moves it by. */
  readonly label: { readonly text: string; readonly name: string; readonly title: string };
  /** Beside it. */
  readonly buttons: ComponentChildren;
  /** Such as "Resize box". */
  readonly resizes: string;
  /** What its corners show. */
  readonly signs?: Readonly<Record<Corner, string>>;
  readonly children?: ComponentChildren;
};

/** Lies on the person's real screen, in a window of its own: a bar to move it by, and four corners. */
export const ScreenFrame = ({ isOn = true, moves, label, buttons, resizes, signs, ...rest }: ScreenFrameProps) => (
  <section class={`screen-frame ${rest.class}`} data-on={isOn}>
    <header class="in-call" {...byPointer(moves, null)}>
      <Grip class="frame-label" moves={moves} corner={null} name={label.name} title={label.title}>
        {label.text}
      </Grip>
      {buttons}
    </header>
    {rest.children}
    {(Object.keys(CORNERS) as readonly Corner[]).map((corner) => (
      <Grip
        key={corner}
        class="frame-corner"
        name={`${resizes} from ${CORNERS[corner]}`}
        title={`Drag to resize from ${CORNERS[corner]}; arrow keys also resize`}
        moves={moves}
        corner={corner}
      >
        {signs?.[corner]}
      </Grip>
    ))}
  </section>
);
