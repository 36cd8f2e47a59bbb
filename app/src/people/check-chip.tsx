import type { CheckLabel } from './check-line.ts';

/** The mark beside a member's name that tells about their key. */
export type CheckChip = CheckLabel & {
  /** There is nothing to do about it: where there is little room, it is left out. */
  readonly isQuiet: boolean;
  /** Opens the comparison of words. Null while it is not possible. */
  readonly compare: (() => void) | null;
};

export const CheckChipButton = ({ status, label, title, compare }: CheckChip) => (
  <button class={`verifyChip ${status}`} type="button" title={title} disabled={!compare} onClick={() => compare?.()}>
    {label}
  </button>
);
