import type { Person } from '../../account/person.ts';
import type { Page } from '../../open/page.ts';
import { openTidyUp } from '../../tidy-up/tidy-up-dialog.tsx';
import type { TidyUpPlan } from '../../tidy-up/tidy-up-plan.ts';
import type { PersonsRooms } from '../of-account/follow-account.ts';
import { type OwnRoutes, WITHDRAW_FIRST } from '../own-routes.ts';
import { SIGNERS } from './forget-flow.ts';

export type TidyUpFlowNeeds = Pick<Page, 'window' | 'showStatus'> & {
  readonly account: Person['account'];
  readonly rooms: Pick<PersonsRooms, 'isOnAccount'>;
  readonly ownRoutes: Pick<OwnRoutes, 'holder'>;
  /** Plans what is deleted. Null when this device has nothing of the room. */
  plan(roomId: string): TidyUpPlan | null;
};

/**
 * Opens the dialog in which the person leaves a room without a trace. `endRoom` is there for a keeper, who may end it for all
 * members.
 */
export type TidyUpRoom = (roomId: string, endRoom?: () => Promise<void>) => void;

export const createTidyUpFlow =
  ({ window, account, rooms, ownRoutes, plan, showStatus }: TidyUpFlowNeeds): TidyUpRoom =>
  (roomId, endRoom) => {
    if (ownRoutes.holder(roomId) !== null) return showStatus({ kind: 'problem', text: WITHDRAW_FIRST.tidyUp });
    const { remembered, current } = account;
    if (remembered && !current && rooms.isOnAccount(roomId)) {
      const signer = SIGNERS[remembered.method];
      const text =
        `This room is saved to your Nostr account, and ${signer} is not connected in this tab. Reconnect ${signer}, then ` +
        'tidy up, so that your account’s records go too.';
      showStatus({ kind: 'problem', text });
      return;
    }
    const found = plan(roomId);
    if (!found) showStatus({ kind: 'done', text: 'This device has left nothing in that room.' });
    else openTidyUp({ document: window.document, plan: found, endRoom, say: showStatus });
  };
