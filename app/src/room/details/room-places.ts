import type { StillImage } from '../../../../lib/room/wire/roster-profile.ts';
import type { IconName } from '../../../../lib/ui/icon-drawings.ts';
import { CALL_BUTTONS } from '../../calls/call-words.ts';
import type { RoomCall } from '../../calls/room-call.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { isAgentChannel, wordsOf } from '../conversations/conversation-list.ts';
import type { FollowedConversations } from '../conversations/follow-conversations.ts';
import { appearanceIn } from '../people/own-appearance.ts';
import type { DeviceAdder } from './device-adder.ts';

/** A row that leads to another page, or elsewhere. */
export type RoomPlace = {
  readonly id: string;
  readonly icon: IconName;
  readonly title: string;
  readonly line?: string | undefined;
  open(): void;
};

export type RoomPage = 'main' | 'name' | 'appear' | 'devices' | 'conversations';

/** The id of the row that leads to a page. */
export const placeOf = (page: RoomPage): string => `infoRow-${page}`;

/** What the places lead to. */
export type PlacesNeeds = {
  readonly call: Pick<RoomCall, 'action' | 'press'>;
  /** Null in rooms for listed people alone. */
  readonly invite: (() => void) | null;
  readonly conversations: Pick<FollowedConversations, 'rows'>;
  readonly appearance: {
    /** Undefined while this device does not know. */
    readonly logo: StillImage | null | undefined;
    /** Null where everybody calls the room the same. */
    readonly chatName: unknown;
    replaceLogo(image: StillImage | null): Promise<unknown>;
  };
  /** The relays of this room. */
  openRelays(): void;
};

type InDetails = {
  /** Null where no other device can be let in. */
  readonly devices: DeviceAdder | null;
  go(page: RoomPage): void;
  /** Of the details. */
  close(): void;
};

/** What leads from the first page of a room's details to another, or elsewhere. */
export function roomPlaces(
  room: OpenRoom,
  needs: PlacesNeeds,
  { devices, go, close }: InDetails,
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
    needs.invite && { id: 'infoRowInvite', icon: 'link', title: 'Who can join', open: needs.invite },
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
      line: needs.appearance.chatName ? 'Only you see it' : 'Anyone here can change it',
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

async function changeLogo(room: OpenRoom, { appearance }: PlacesNeeds): Promise<void> {
  const { openLogoEditor } = await import('../../pictures/logo-editor.tsx');
  const { logo: image = null, replaceLogo: save } = appearance;
  openLogoEditor(room.page.window.document, { kind: 'logo', name: room.title, image, life: room, save });
}
