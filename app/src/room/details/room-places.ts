import type { StillImage } from '../../../../lib/room/wire/roster-profile.ts';
import type { IconName } from '../../../../lib/ui/icon-drawings.ts';
import { CALL_BUTTONS } from '../../calls/call-words.ts';
import type { RoomCall } from '../../calls/room-call.ts';
import type { RoomFiles } from '../../files/page-files.ts';
import type { RoomMove } from '../../home-node/move/move-room.ts';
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
  /** What it leads to is under way already. */
  readonly isBusy?: boolean;
  open(): void;
};

export type RoomPage = 'main' | 'name' | 'appear' | 'devices' | 'conversations';

/** The id of the row that leads to a page. */
export const placeOf = (page: RoomPage): string => `infoRow-${page}`;

/** What the places lead to. */
export type PlacesNeeds = {
  readonly call: Pick<RoomCall, 'isPossible' | 'action' | 'press'>;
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
  readonly files: Pick<RoomFiles, 'uploadServer'>;
  readonly move: Pick<RoomMove, 'choice'>;
  /** The relays of this room. */
  openRelays(): void;
  /** Moves it to a relay of the person's own, and back. Null for whoever is not signed in. */
  openRouting: (() => void) | null;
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
  const { choice: move } = needs.move;
  const { name, isGuest } = appearanceIn(room);
  const kind = isGuest ? 'just a name' : 'Nostr account';
  const isOnNode = Boolean(room.access?.node);
  const all: readonly (RoomPlace | null)[] = [
    needs.call.isPossible
      ? {
          id: 'infoCall',
          icon: 'phone',
          title: CALL_BUTTONS[needs.call.action].text,
          open() {
            close();
            needs.call.press();
          },
        }
      : null,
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
    // a room on a home node has the relay of that one, for ever
    room.transport.ownRelay || isOnNode
      ? null
      : {
          id: 'roomRelaySettings',
          icon: 'relay',
          title: 'Relays',
          line: 'Encrypted · public relays',
          open: needs.openRelays,
        },
    move && !room.transport.ownRelay
      ? {
          id: 'moveRoomToNode',
          icon: 'home',
          title: move.isMoving ? 'Moving to your Quendle node' : 'Move to my Quendle node',
          line: move.line,
          isBusy: move.isMoving,
          open: move.start,
        }
      : null,
    needs.openRouting && !isOnNode
      ? {
          id: 'roomYarnelSettings',
          icon: 'relay',
          title: 'Yarnel room routing',
          line: room.transport.ownRelay ? 'Encrypted · Yarnel route' : 'Over a relay of your own',
          open: needs.openRouting,
        }
      : null,
    isOnNode
      ? null
      : { id: 'openContext', icon: 'book', title: 'Context for agents…', open: () => void openContext(room, needs) },
  ];
  return all.filter((place) => place !== null);
}

async function changeLogo(room: OpenRoom, { appearance }: PlacesNeeds): Promise<void> {
  const { openLogoEditor } = await import('../../pictures/logo-editor.tsx');
  const { logo: image = null, replaceLogo: save } = appearance;
  openLogoEditor(room.page.window.document, { kind: 'logo', name: room.title, image, life: room, save });
}

async function openContext(room: OpenRoom, { files }: PlacesNeeds): Promise<void> {
  const { openContextSheet } = await import('../../agents/context/context-sheet.tsx');
  if (room.current()) openContextSheet(room, files.uploadServer());
}
