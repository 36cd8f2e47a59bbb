import type { BoardCommand } from '../../../../lib/board/commands.ts';
import type { CardSnapshot } from '../../../../lib/board/view.ts';
import type { PartProps } from '../page.ts';

/** The properties of every section of an open card. */
export type CardPartProps = PartProps & {
  readonly card: CardSnapshot;
  /**
   * Carries out a command of a section that has no place for a failure: the card shows why the change was not kept. Gives whether it was.
   */
  change(command: BoardCommand): Promise<boolean>;
};
