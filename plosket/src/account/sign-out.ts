import { messageOf } from '../../../lib/message-of.ts';
import type { OwnAccount, PersonBoards } from '../boards/person-boards.ts';

/** Signs the person out, or says why that is not possible now. */
export const signOut = (boards: Pick<PersonBoards, 'announce'>, account: OwnAccount): Promise<void> =>
  account.signOut().catch((error) => boards.announce(messageOf(error)));
