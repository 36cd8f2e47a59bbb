import type { AwaitedPress } from '../windows/capture-on-press.ts';

type AreaButtonsProps = {
  /** What leads to the share, in this order. */
  readonly steps: readonly { readonly label: string; readonly button: AwaitedPress; readonly isOff?: boolean }[];
  readonly isShared: boolean;
  readonly isDrawing: boolean;
  toggleDrawing(): void;
  showProgram(): void;
  close(): void;
};

/** What one does with an area: share it, draw on it, and share it no longer. */
export const AreaButtons = ({ steps, isShared, isDrawing, toggleDrawing, showProgram, close }: AreaButtonsProps) => (
  <>
    {steps.map(({ label, button, isOff = false }) => (
      <button key={label} class="primary" type="button" disabled={!button.isAwaited || isOff} onClick={button.press}>
        {label}
      </button>
    ))}
    <button type="button" aria-pressed={isDrawing} disabled={!isShared} onClick={toggleDrawing}>
      Draw
    </button>
    <button
      type="button"
      aria-label="Show Quendle"
      title="Bring the Quendle call window to the front"
      onClick={showProgram}
    >
      Quendle
    </button>
    <button type="button" onClick={close}>
      {isShared ? 'Stop sharing' : 'Cancel'}
    </button>
  </>
);
