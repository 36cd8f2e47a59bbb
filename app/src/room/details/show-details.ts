import { render } from 'preact';
import { messageOf } from '../../../../lib/message-of.ts';
import type { RoomContext } from '../../open/room-context.ts';
import type { Status } from '../../shell/status-line.ts';
import { drawDetails } from './details-view.tsx';
import { createDeviceAdder, type DeviceAdder, type DeviceAdderNeeds } from './device-adder.ts';
import { type PersonRow, peopleRows } from './people-rows.ts';

export type RoomDetailsNeeds = DeviceAdderNeeds & {
  /** `roomDetails` of the page's own markup. */
  readonly dialog: HTMLDialogElement;
  /** Gives whether the room is open again, under another key. */
  replaceKey(room: RoomContext): Promise<boolean>;
  invite(): void;
  showStatus(status: Status): void;
};

const NOT_REMOVED = 'They were not removed. Check your connection, then try again.';

/** Gives what shows who belongs to the room, and what the person can do about it. */
export function createRoomDetails(needs: RoomDetailsNeeds): (room: RoomContext) => void {
  const { dialog, confirmInRoom, showStatus } = needs;
  /** Other devices are let in also while the details are closed. */
  const adders = new WeakMap<RoomContext, DeviceAdder | null>();
  let draw = () => {};
  const focusTitle = () => dialog.querySelector<HTMLElement>('h2')?.focus({ preventScroll: true });

  return (room) => {
    const { access, joined } = room;
    if (!access || !joined || dialog.open) return;
    const { session } = joined;
    let removing: string | null = null;
    let status = '';
    if (!adders.has(room)) {
      adders.set(room, createDeviceAdder({ room, access, joined }, { ...needs, onChange: () => draw() }));
    }

    async function remove({ participant, name }: PersonRow): Promise<void> {
      if (!(await confirmInRoom(room, question(name)))) return;
      removing = participant;
      status = '';
      draw();
      try {
        await session.rekey({ removed: [participant], by: session.participant });
        status = `${name} was removed from this room.`;
      } catch (error) {
        console.warn('Somebody could not be removed:', error);
        status = NOT_REMOVED;
      }
      removing = null;
      draw();
      focusTitle(); // the button went with the person
    }

    async function replaceKey(): Promise<void> {
      if (!(await confirmInRoom(room, REPLACE_KEY))) return;
      dialog.close();
      try {
        if (!(await needs.replaceKey(room))) return;
        showStatus({ kind: 'done', text: KEY_IS_NEW });
        needs.invite();
      } catch (error) {
        console.warn('A room’s key could not be replaced:', error);
        showStatus({ kind: 'problem', text: messageOf(error) });
      }
    }

    const shown = new AbortController();
    const actions = {
      remove: (person: PersonRow) => void remove(person),
      replaceKey: () => void replaceKey(),
      close: () => dialog.close(),
    };
    draw = () => {
      if (shown.signal.aborted) return;
      const devices = adders.get(room) ?? null;
      const canReplaceKey = session.keepsRoom && session.epoch === 0;
      const details = { title: room.title, people: peopleRows(session), removing, status, devices, canReplaceKey };
      drawDetails(dialog, details, actions);
    };
    const endings = [session.onChange(draw), room.on('title', draw)];
    room.signal.addEventListener('abort', () => dialog.close(), { signal: shown.signal });
    dialog.addEventListener(
      'close',
      () => {
        shown.abort();
        for (const end of endings) end();
        render(null, dialog);
      },
      { once: true },
    );
    draw();
    dialog.showModal();
    focusTitle(); // and not the first button, which removes somebody
  };
}

const KEY_IS_NEW = 'Room key replaced. Share the new invitation privately and approve each device as it returns.';

const REPLACE_KEY = {
  title: 'Replace this room’s shared key?',
  message:
    'The conversation stays in this room. Send the new invitation privately to the people you want to keep in the room and approve each device as it returns. This device keeps the host key.',
  confirmLabel: 'Replace shared key',
};

const question = (name: string) => ({
  title: `Remove ${name}?`,
  message:
    'The room will move to a new key that this person is not given. What they already read stays theirs. With the invite link they can still ask to come back under a new name; then somebody here decides.',
  confirmLabel: 'Remove from room',
  danger: true,
});
