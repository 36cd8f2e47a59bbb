/** What would be lost, or left half done, if the page went away now. */
export type PageHolds = {
  /** Whether a field has text that is neither saved nor kept on this device. */
  readonly drafts?: boolean;
  readonly saving?: boolean;
  /** A file is being sealed. */
  readonly encrypting?: boolean;
  /** A board is being entered, or looked for. */
  readonly joining?: boolean;
  /** Whether the person is signing in, or making a board. */
  readonly signingIn?: boolean;
  /** Whether the board is getting another key, or closes for all members. */
  readonly keeperChange?: boolean;
  /** Whether changes are being sent. These and uploads go on in another window, or at the next start. */
  readonly sending?: boolean;
  readonly uploading?: boolean;
  readonly downloading?: boolean;
  readonly boardList?: boolean;
};

/** Whether something would be lost with the page. */
export const isHeld = ({ drafts, saving, encrypting, joining, signingIn }: PageHolds): boolean =>
  Boolean(drafts || saving || encrypting || joining || signingIn);

/**
 * Whether the person has to be asked before the window closes. Another window goes on with a change of key, so the board may move there. But
 * without any window, a removed member stays.
 */
export const asksBeforeClosing = (holds: PageHolds): boolean => isHeld(holds) || holds.keeperChange === true;

/** Whether another window may write on the board from now on: it would take over what this one is at. */
export const mayLetGo = (holds: PageHolds): boolean => !isHeld(holds) && !holds.boardList;
