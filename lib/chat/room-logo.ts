/*
 * Lets members replace or remove a room's logo, by telling the general watcher of room changes how
 * a logo is sent, read and kept. A replacement is checked first and then becomes a change, and
 * messages and kept values come back through `LOGOS` as a change or as null. The operation names
 * the picture by its hash, while the picture itself goes along in the send options. A null image
 * is a valid value, the removal, and must stay distinct from a failed reading.
 */
import { parseJson } from '../parse-json.ts';
import type { StillImage } from '../room/wire/roster-profile.ts';
import { type RoomChange, readKeptChange } from './change-history.ts';
import { CONTROL_CHANNEL, logoOfMessage, parseLogoRecord, readLogoOperation } from './logo-image.ts';
import { type ChangeKind, type ChangingRoom, type WatchOptions, watchRoomChanges } from './watch-room-changes.ts';

export type RoomLogo = RoomChange & {
  /** Null when the logo was removed. */
  readonly image: StillImage | null;
};

export type RoomLogoWatch = {
  /** Null while the room has never had a logo. */
  current(): RoomLogo | null;
  /** Changes the logo for all members. Null removes it. Throws the sentence to show. */
  replace(image: StillImage | null): Promise<RoomLogo>;
  close(): void;
};

const LOGOS: ChangeKind<RoomLogo> = {
  textOf: ({ image }) => image?.sha256 ?? '',
  read({ text, roomLogo, sentAt }) {
    const image = logoOfMessage(text, roomLogo, CONTROL_CHANNEL);
    const operation = readLogoOperation(parseJson(text));
    // `undefined` means that the picture does not fit the message, which is then ignored. Testing
    // for a falsy image would also drop removals.
    return operation && image !== undefined ? { image, id: operation.id, at: operation.at, sentAt } : null;
  },
  readKept(value) {
    const change = readKeptChange(value);
    const kept = (value as Partial<RoomLogo> | null)?.image;
    const image = kept === null ? null : parseLogoRecord(kept);
    // A kept null passes as a removal, but a record that cannot be parsed also gives a null
    // `image`, so `kept` itself decides.
    return change && (image || kept === null) ? { ...change, image } : null;
  },
  operation: ({ image, id, at }) => ({ op: 'logo', id, at, sha256: image?.sha256 ?? null }),
  options: ({ image }) => ({ roomLogo: image }),
};

export function watchRoomLogo(room: ChangingRoom, options: WatchOptions<RoomLogo>): RoomLogoWatch {
  const watch = watchRoomChanges(room, LOGOS, options);
  return {
    current: watch.current,
    async replace(image) {
      if (watch.closed) throw new Error('This room logo has closed');
      if (image && !parseLogoRecord(image)) throw new Error('Invalid room logo image');
      return watch.make({ image });
    },
    close: watch.close,
  };
}
