import { messageOf } from '../../../../lib/message-of.ts';
import type { StillImage } from '../../../../lib/room/wire/roster-profile.ts';
import { openSheet, type Sheet } from '../../../../lib/ui/sheet.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import type { RoomContext } from '../../open/room-context.ts';
import { createEndRoom } from '../endings/end-room.tsx';
import type { RoomPhotos } from '../people/room-photos.ts';
import { RoomDetails } from './details-view.tsx';
import { createDeviceAdder, type DeviceAdder } from './device-adder.ts';
import { type PersonRow, peopleRows } from './people-rows.ts';

export type RoomDetailsNeeds = {
  /** Gives whether the room is open again, under another key. */
  replaceKey(room: RoomContext): Promise<boolean>;
  invite(): void;
  readonly photos: RoomPhotos;
  readonly appearance: {
    /** Undefined while this device does not know. */
    readonly logo: StillImage | null | undefined;
    replaceLogo(image: StillImage | null): Promise<unknown>;
  };
};

const NOT_REMOVED = 'They were not removed. Check your connection, then try again.';

/** Gives what shows who belongs to the room, and what the person can do about it. */
export function createRoomDetails(room: OpenRoom, needs: RoomDetailsNeeds): () => void {
  let shown: Sheet | null = null;
  /** Other devices are let in also while the details are closed. */
  const devices = createDeviceAdder(room, () => shown?.redraw());

  return () => {
    shown = openSheet(room.page.window.document, {
      id: 'roomDetails',
      label: 'roomDetailsTitle',
      life: room,
      view: (sheet) => detailsIn(sheet, room, devices, needs),
    });
  };
}

function detailsIn(sheet: Sheet, room: OpenRoom, devices: DeviceAdder | null, needs: RoomDetailsNeeds) {
  const { session, page } = room;
  const { showStatus } = page;
  const { confirmInRoom } = page.dialogs;
  const endRoom = createEndRoom(room);
  let removing: string | null = null;
  let status = '';

  async function remove({ participant, name }: PersonRow): Promise<void> {
    if (!(await confirmInRoom(room, question(name)))) return;
    removing = participant;
    status = '';
    sheet.redraw();
    try {
      await sheet.stayOpenFor(session.rekey({ removed: [participant], by: session.participant }));
      status = `${name} was removed from this room.`;
    } catch (error) {
      console.warn('Somebody could not be removed:', error);
      status = NOT_REMOVED;
      if (room.current() && !sheet.current()) showStatus({ kind: 'problem', text: NOT_REMOVED });
    }
    removing = null;
    sheet.redraw();
    // the button went with the person
    sheet.dialog.querySelector<HTMLElement>('.sheet-head button')?.focus();
  }

  async function replaceKey(): Promise<void> {
    if (!(await confirmInRoom(room, REPLACE_KEY))) return;
    sheet.close();
    try {
      if (!(await needs.replaceKey(room))) return;
      showStatus({ kind: 'done', text: KEY_IS_NEW });
      needs.invite();
    } catch (error) {
      console.warn('A room’s key could not be replaced:', error);
      showStatus({ kind: 'problem', text: messageOf(error) });
    }
  }

  async function changeLogo(): Promise<void> {
    const { openLogoEditor } = await import('../../pictures/logo-editor.tsx');
    const { logo: image = null, replaceLogo: save } = needs.appearance;
    openLogoEditor(page.window.document, { kind: 'logo', name: room.title, image, life: room, save });
  }

  sheet.onClose(needs.photos.onChange(sheet.redraw));
  sheet.onClose(session.chat.onChange(sheet.redraw));
  sheet.onClose(room.on('title', sheet.redraw));
  return () => (
    <RoomDetails
      title={room.title}
      people={peopleRows(session)}
      photoOf={needs.photos.of}
      removing={removing}
      status={status}
      devices={devices}
      canReplaceKey={session.keepsRoom && session.epoch === 0}
      remove={remove}
      replaceKey={replaceKey}
      endRoom={endRoom && (() => void endRoom(sheet.close))}
      changeLogo={changeLogo}
      close={sheet.close}
    />
  );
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
