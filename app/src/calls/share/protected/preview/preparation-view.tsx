/*
 * Draws the preparation window from a single state object and keeps nothing itself.
 * PreparationView hands the shared area and the masks to CaptureWindow as movable regions, and
 * adds the status line and the canvas with the outgoing picture. Presses, selections and a new
 * picture size go back through the callbacks in the props, and the owner renders again with the
 * next state. Buttons takes its labels and disabled states from that same state.
 */
import type { RefObject } from 'preact';
import type { Size } from '../../../camera/canvas-probe.ts';
import type { AwaitedPress } from '../windows/capture-on-press.ts';
import { CaptureWindow } from '../windows/capture-window.tsx';
import type { Moves } from '../windows/grip.tsx';
import { Region } from '../windows/region.tsx';
import { type Preparation, preparationSays } from './preparation.ts';

/**
 * The id stays with a mask, while its spoken number comes from its place in the list: when the
 * first of two is removed, the second becomes "Hidden region 1".
 */
export type Mask = Preparation['masks'][number] & { readonly id: number; readonly moves: Moves };

/**
 * Still fits Preparation although its masks carry more, so the same object can go to
 * preparationSays and picturePrepared.
 */
export type PreparationState = Omit<Preparation, 'masks'> & {
  readonly masks: readonly Mask[];
  /** Null before the person has chosen a window or tab. */
  readonly captured: MediaStream | null;
  /** Of its picture, once that is there. */
  readonly size: Size | null;
  /**
   * Tells only whether the region is drawn. The crop applies to the sent picture either way.
   */
  readonly isCropShown: boolean;
  /** The mask that goes with the next press. */
  readonly selected: Mask['id'] | null;
  /** What there is to say before anything is chosen. */
  readonly says: string;
};

type PreparationViewProps = {
  readonly state: PreparationState;
  readonly choose: AwaitedPress;
  readonly cropMoves: Moves;
  /** Has what others see. */
  readonly sent: RefObject<HTMLCanvasElement | null>;
  change(next: Partial<PreparationState>): void;
  toggleCrop(): void;
  addMask(): void;
  removeMask(): void;
  toggleHidden(): void;
  confirm(): void;
  close(): void;
};

export function PreparationView({ state, cropMoves, sent, change, ...actions }: PreparationViewProps) {
  const { captured, size, crop, masks, isCropShown } = state;
  // Masks come after the shared area, in the order they were added: addMask in preview.tsx finds
  // the new one by `.mask:last-child` to focus it.
  const regions = (
    <>
      {isCropShown && (
        <Region
          class="shared-area"
          name="Shared area"
          area={crop}
          moves={cropMoves}
          corners={[{ corner: 'se', name: 'Resize shared area', sign: '↘' }]}
          selected={() => change({ selected: null })}
        />
      )}
      {masks.map((mask, index) => (
        <Region
          key={mask.id}
          class="mask"
          name={`Hidden region ${index + 1}`}
          area={mask}
          moves={mask.moves}
          corners={[{ corner: 'se', name: `Resize hidden region ${index + 1}`, sign: '↘' }]}
          selected={() => change({ selected: mask.id })}
        />
      ))}
    </>
  );
  // The canvas is there even before a source is chosen, because prepare reads `sent` right after
  // the first draw.
  return (
    <CaptureWindow
      captured={captured}
      size={size}
      regions={regions}
      resized={(size) => change({ size })}
      buttons={<Buttons state={state} {...actions} />}
      hint="Choose a window or tab first."
    >
      <p role="status">{captured ? preparationSays(state) : state.says}</p>
      <canvas ref={sent} role="img" aria-label="Picture sent to friends" />
      <p class="hint">
        Blue selects what to share. Yellow masks hide fixed regions, not moving content. Masks do not hide sound. The
        small preview is the picture sent to friends.
      </p>
    </CaptureWindow>
  );
}

/**
 * Until the picture has a size, only choosing and closing can be pressed. Once sharing has
 * started, the confirm button is disabled, and a changed source enables it again under another
 * label.
 */
function Buttons({ state, choose, ...actions }: Omit<PreparationViewProps, 'cropMoves' | 'sent' | 'change'>) {
  const { captured, size, selected, isCropShown, isHidden, isChanged, isStarted } = state;
  return (
    <>
      {!captured && (
        <button class="primary" type="button" disabled={!choose.isAwaited} onClick={choose.press}>
          Choose a window or tab
        </button>
      )}
      <button type="button" aria-pressed={isCropShown} disabled={!size} onClick={actions.toggleCrop}>
        Adjust shared area
      </button>
      <button type="button" disabled={!size} onClick={actions.addMask}>
        Hide a region
      </button>
      <button type="button" disabled={selected === null} onClick={actions.removeMask}>
        Remove selected mask
      </button>
      <button type="button" aria-pressed={isHidden} disabled={!size} onClick={actions.toggleHidden}>
        {isHidden ? 'Show my share' : 'Hide my share'}
      </button>
      <button class="primary" type="button" disabled={!size || (isStarted && !isChanged)} onClick={actions.confirm}>
        {isChanged ? 'Confirm changed source' : isStarted ? 'Sharing protected preview' : 'Start protected sharing'}
      </button>
      <button type="button" onClick={actions.close}>
        {isStarted ? 'Stop sharing' : 'Cancel'}
      </button>
    </>
  );
}
