import { offer, part } from '../../../lib/flow/parts.ts';
import type { OpenRoom } from '../open/open-room.ts';
import type { RoomStorage } from './group-storage/room-storage.ts';
import { windowFiles } from './page-parts.ts';
import { uploadHolds } from './person-parts.ts';

/** `storage` is null where the group keeps its files on no computer of its own. */
export const storageOfGroup = offer<OpenRoom, { readonly storage: RoomStorage | null }>('storage of a group');

export const roomFiles = part('files of a room', (room: OpenRoom) =>
  windowFiles.of(room.page).of(room, storageOfGroup.of(room).storage, uploadHolds.of(room.person)),
);
