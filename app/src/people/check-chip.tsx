import type { CheckLabel } from './check-line.ts';

/** What stands beside the name of somebody in a room about their key. */
export type CheckChip = CheckLabel & {
  /** There is nothing to do about it: where there is little room, it is left out. */
  readonly isQuiet: boolean;
  /** Null while nobody can be checked. */
  readonly compare: (() => void) | null;
};

export const CheckChipButton = ({ status, label, title, compare }: CheckChip) => (
  <button class={`verifyChip ${status}`} type="button" title={title} disabled={!compare} onClick={() => compare?.()}>
    {label}
  </button>
);
