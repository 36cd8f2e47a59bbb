/** What would be lost, or left half done, if the page went away now. */
export type PageHolds = {
  /** Words stand in a field that nobody has saved. */
  readonly drafts?: boolean;
  readonly saving?: boolean;
  /** A file is being sealed. */
  readonly encrypting?: boolean;
  /** A board is being entered, or looked for. */
  readonly joining?: boolean;
  /** Somebody signs in, or a board is being made. */
  readonly signingIn?: boolean;
  /** The board is getting another key, or closes for everybody. */
  readonly keeperChange?: boolean;
  /** These go on elsewhere, or at the next start. */
  readonly sending?: boolean;
  readonly uploading?: boolean;
  readonly downloading?: boolean;
  readonly boardList?: boolean;
};

/** Whoever leaves has to be asked first. */
export const isHeld = ({ drafts, saving, encrypting, joining, signingIn, keeperChange }: PageHolds): boolean =>
  Boolean(drafts || saving || encrypting || joining || signingIn || keeperChange);

/** Whether another window may write on the board from now on: it would take over what this one is at. */
export const mayLetGo = (holds: PageHolds): boolean => !isHeld(holds) && !holds.boardList;
