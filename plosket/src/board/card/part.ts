import type { BoardCommand } from '../../../../lib/board/commands.ts';
import type { CardSnapshot } from '../../../../lib/board/view.ts';
import type { PartProps } from '../page.ts';

/** For each section of an open card. */
export type CardPartProps = PartProps & {
  readonly card: CardSnapshot;
  /** For what has no field of its own to say it at: the card shows why a change was not kept. Tells whether it was. */
  change(command: BoardCommand): Promise<boolean>;
};
