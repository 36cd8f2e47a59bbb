import { nowSeconds } from '../../../../lib/flow/clock.ts';
import { endNotices, publishEndNotices, type RoomEndKeys } from '../../../../lib/session/keeper/end-notices.ts';
import type { Question } from '../../../../lib/ui/action-dialog.tsx';
import { setApart } from '../../../../lib/ui/set-apart.ts';
import { openSheet } from '../../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../../lib/ui/sheet-page.tsx';
import { KEY_MISSING } from '../../conversation/notes/lock-lines.ts';
import { sayWhereItWas } from '../../home-node/own-ending.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { ENDED_BEFORE, SELF_DESTRUCT_EXPLANATION, WHAT_ENDS } from './end-texts.ts';
import { createRoomEnded } from './room-ended.ts';

/** Each asks first. `confirmed` is called when the room is about to end. */
export type EndRoom = {
  endRoom(confirmed: () => void): Promise<void>;
  /** Also one that was to be kept, or to go on. */
  selfDestructNow(confirmed: () => void): Promise<void>;
  /** For whoever was asked already. Rejects when the room goes on. */
  endNow(): Promise<void>;
};

const NOT_ENDED = 'The room was not ended.';
const CHECK_CONNECTION = 'Check your connection, then try again.';

/** Null where the person has not the right to end the room for everybody. */
export function createEndRoom(room: OpenRoom, keys: () => RoomEndKeys | null): EndRoom | null {
  const { session, access, page } = room;
  if (!session.keepsRoom || !(access?.invitation || access?.node)) return null;

  async function end(confirmed: () => void, question: Question, destruct: boolean): Promise<void> {
    if (!(await page.dialogs.confirmInRoom(room, question))) return;
    confirmed();
    // nobody should write what the others will not get
    const sheet = openSheet(page.window.document, {
      id: 'roomBusy',
      label: 'roomBusyTitle',
      view: () => <Ending title={room.title} destruct={destruct} />,
    });
    try {
      await sheet.stayOpenFor(endRoomForEveryone(room, keys(), destruct));
    } catch (error) {
      console.warn('A room could not be ended:', error);
      room.say({ kind: 'problem', text: `${NOT_ENDED} ${session.isBehind ? KEY_MISSING : CHECK_CONNECTION}` });
    } finally {
      sheet.close();
    }
  }

  return {
    endRoom: (confirmed) => end(confirmed, endQuestion(room.title, access.destruct), access.destruct),
    selfDestructNow: (confirmed) => end(confirmed, destructQuestion(room.title), true),
    endNow: () => endRoomForEveryone(room, keys(), access.destruct),
  };
}

const LASTS = `${SELF_DESTRUCT_EXPLANATION} This cannot be undone.`;

const endQuestion = (title: string, destruct: boolean): Question => ({
  title: `End ${setApart(title)} for everyone?`,
  message: destruct
    ? `Everyone is taken out and every invite link stops working, and the room self-destructs on every member’s device. ${LASTS}`
    : `${WHAT_ENDS} People keep what they already received.`,
  confirmLabel: 'End room',
  danger: true,
});

const destructQuestion = (title: string): Question => ({
  title: `Self-destruct ${setApart(title)} now?`,
  message:
    `Everyone is taken out of ${setApart(title)} and off the call, every invite link stops working, and every member’s app deletes the ` +
    `room. ${LASTS}`,
  confirmLabel: 'Self-destruct now',
  danger: true,
});

const Ending = ({ title, destruct }: { readonly title: string; readonly destruct: boolean }) => (
  <SheetPage id="roomBusyTitle" title={`Ending ${title}…`}>
    <p role="status">
      {destruct
        ? 'Taking everyone out. It is then deleted from this device.'
        : 'Taking everyone out and stopping its invite links.'}
    </p>
  </SheetPage>
);

/**
 * Takes everybody out, this person too. Rejects when nobody may have heard of it, and the room goes on as it was: only once it
 * has ended do its links say so.
 */
export async function endRoomForEveryone(
  { session, access, person, page, home }: OpenRoom,
  keys: RoomEndKeys | null,
  destruct: boolean,
): Promise<void> {
  if (!access || !keys) throw new Error('Only the browser that started this room can end it.');
  const { roomId, endsAt, relays } = access;
  // before the room closes, which takes its keys along
  const notices = endNotices(keys, { roomId, destruct, now: nowSeconds(page.clock), endsAt: endsAt ?? undefined });
  if (home) {
    const { endNodeRoom } = await import('../../home-node/end-node-room.ts');
    const ending = { authoritySk: keys.authoritySk, secret: access.secret, destruct, notices };
    const said = await endNodeRoom(home.room, ending);
    const isSaidElsewhere = sayWhereItWas(home.room, [...said.lastWords, ...notices]);
    const isTooLate = destruct && !said.destruct && !isSaidElsewhere;
    const at = nowSeconds(page.clock);
    createRoomEnded({ ...page, person })({ roomId, how: 'byMe', at, destruct: destruct && !isTooLate });
    if (isTooLate) page.showStatus({ kind: 'problem', text: ENDED_BEFORE });
    return;
  }
  const transport = page.relays.pool(`room:${roomId}`, relays);
  try {
    await session.rekey({ closed: true, by: session.participant, destruct });
  } catch (error) {
    transport.close();
    throw error;
  }
  void publishEndNotices(notices, transport, page.clock).then(() => transport.close());
}
