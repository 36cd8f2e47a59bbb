import type { NodeAsk } from '../../../../lib/home-node/ask.ts';
import type { Notices, RoomNews } from '../../notifications/notices.ts';
import type { Status } from '../../shell/status-line.ts';

export type TellOfKnockNeeds = {
  readonly notify: Notices['knocked'];
  say(status: Status): void;
};

/**
 * Tells the member who lets people into a room that a guest waits there, while the member does not have it open. Gives what is to be
 * called when the guest no longer waits.
 */
export function tellOfKnock(
  { roomId, title, nameOf }: Pick<RoomNews, 'roomId' | 'title' | 'nameOf'>,
  { participant, name }: NodeAsk,
  { notify, say }: TellOfKnockNeeds,
): () => void {
  const guest = nameOf(participant, name ?? undefined);
  const text = `${guest} wants to join ${title}. Open the room to let them in.`;
  const takeBack = notify({ roomId, title }, guest);
  say({ kind: 'progress', text });
  return () => {
    takeBack();
    say({ kind: 'done', text: '', insteadOf: text });
  };
}
