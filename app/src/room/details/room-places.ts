import { CALL_BUTTONS } from '../../calls/call-words.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { isAgentChannel, wordsOf } from '../conversations/conversation-list.ts';
import { appearanceIn } from '../people/own-appearance.ts';
import type { RoomPlace } from './details-view.tsx';
import type { DeviceAdder } from './device-adder.ts';
import type { RoomDetailsNeeds } from './show-details.tsx';

export type RoomPage = 'main' | 'name' | 'appear' | 'devices' | 'conversations';

/** The id of the row that leads to a page. */
export const placeOf = (page: RoomPage): string => `infoRow-${page}`;

type PlacesNeeds = {
  /** Null where no other device can be let in. */
  readonly devices: DeviceAdder | null;
  go(page: RoomPage): void;
  /** Of the details. */
  close(): void;
};

/** What leads from the first page of a room's details to another, or elsewhere. */
export function roomPlaces(
  room: OpenRoom,
  needs: RoomDetailsNeeds,
  { devices, go, close }: PlacesNeeds,
): readonly RoomPlace[] {
  const rows = needs.conversations.rows();
  const { name, isGuest } = appearanceIn(room);
  const kind = isGuest ? 'just a name' : 'Nostr account';
  const all: readonly (RoomPlace | null)[] = [
    {
      id: 'infoCall',
      icon: 'phone',
      title: CALL_BUTTONS[needs.call.action].text,
      open() {
        close();
        needs.call.press();
      },
    },
    { id: 'infoRowInvite', icon: 'link', title: 'Who can join', open: needs.invite },
    rows.length > 0
      ? {
          id: placeOf('conversations'),
          icon: 'chats',
          title: 'Conversations',
          line: rows.flatMap((row) => (isAgentChannel(row.name) ? [] : wordsOf(row.name).label)).join(', '),
          open: () => go('conversations'),
        }
      : null,
    {
      id: placeOf('name'),
      icon: 'edit',
      title: 'Name',
      line: 'Anyone here can change it',
      open: () => go('name'),
    },
    { id: 'roomLogoEdit', icon: 'picture', title: 'Change the logo', open: () => void changeLogo(room, needs) },
    {
      id: placeOf('appear'),
      icon: 'person',
      title: 'How you appear',
      line: name ? `${name} · ${kind}` : kind,
      open: () => go('appear'),
    },
    devices && {
      id: placeOf('devices'),
      icon: 'devices',
      title: 'Add my phone or another device',
      open() {
        if (devices.link === null) devices.start();
        go('devices');
      },
    },
    {
      id: 'roomRelaySettings',
      icon: 'relay',
      title: 'Relays',
      line: 'Encrypted · public relays',
      open: needs.openRelays,
    },
  ];
  return all.filter((place) => place !== null);
}

async function changeLogo(room: OpenRoom, { appearance }: RoomDetailsNeeds): Promise<void> {
  const { openLogoEditor } = await import('../../pictures/logo-editor.tsx');
  const { logo: image = null, replaceLogo: save } = appearance;
  openLogoEditor(room.page.window.document, { kind: 'logo', name: room.title, image, life: room, save });
}
