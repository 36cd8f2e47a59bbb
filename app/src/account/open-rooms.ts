import type { DialogQueue } from '../../../lib/ui/dialog-queue.ts';
import type { AccountContext } from './account-context.ts';

/** The rooms in which the person is, on screen and beside it. */
export type OpenRooms = {
  readonly areOpen: boolean;
  /** Whether the person is on a call in any of the rooms. */
  readonly isOnCall: boolean;
  /** Closes them, and resolves when they have ended. Gives what opens one again, unless another one is on screen by then. */
  leave(): Promise<() => void>;
};

export type ClosingNeeds = {
  readonly account: AccountContext;
  readonly rooms: OpenRooms;
  readonly dialogs: Pick<DialogQueue, 'confirmAction'>;
};

/**
 * Signs in outside of rooms, because a person keeps their key as long as they are in one: the room closes first, if they agree,
 * and comes back also when they gave up.
 */
export async function outsideRooms<T>(needs: ClosingNeeds, signIn: () => Promise<T | null>): Promise<T | null> {
  const { account, rooms } = needs;
  const first = account.firstToDo();
  if (first) throw new Error(`${first} before changing your Nostr account.`);
  if (!account.isInRoom) return signIn();
  const openAgain = await account.exclusively(async () =>
    (await mayClose(needs, 'sign in', 'The room opens again afterwards.')) ? rooms.leave() : null,
  );
  if (!openAgain) return null;
  try {
    return await signIn();
  } finally {
    openAgain();
  }
}

/** Gives whether the person agrees. */
export const mayClose = ({ rooms, dialogs }: Omit<ClosingNeeds, 'account'>, to: string, after: string) =>
  dialogs.confirmAction({
    title: `Close the room and ${to}?`,
    message: rooms.isOnCall ? `The call ends. ${after}` : after,
    confirmLabel: `Close and ${to}`,
  });
