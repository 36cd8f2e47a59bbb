import { logoDataUrl } from '../chat/logo-image.ts';
import type { StillImage } from '../room/wire/roster-profile.ts';
import { AvatarPicture } from './avatar-picture.tsx';

const COLOURS = 8;

/** The number of the room's colour, which is the same on every screen and device. */
export const avatarColourIndex = (roomId: string): number => Number.parseInt(roomId.slice(0, 2), 16) % COLOURS;

/** The first letter or digit of the title. */
export const avatarInitial = (title: string): string => title.match(/[\p{L}\p{N}]/u)?.[0].toUpperCase() ?? '#';

type RoomAvatarProps = {
  /** Null until the link has been read. */
  readonly roomId: string | null;
  readonly title: string;
  readonly logo?: StillImage | null;
  /** Shown in place of the first letter. */
  readonly sign?: string;
  readonly id?: string;
};

/** The round picture of a room. Its size follows the text around it. */
export const RoomAvatar = ({ roomId, title, logo, sign, id }: RoomAvatarProps) => (
  <span id={id} class="avatar" data-colour={roomId === null ? undefined : avatarColourIndex(roomId)} aria-hidden="true">
    {sign ?? avatarInitial(title)}
    {logo && <AvatarPicture key={logo.sha256} src={logoDataUrl(logo)} />}
  </span>
);
