import { AvatarPicture } from '../../../../lib/ui/avatar-picture.tsx';
import { avatarColourIndex, avatarInitial } from '../../../../lib/ui/room-avatar.tsx';
import type { PersonPicture } from '../../pictures/people-pictures.ts';

type PersonAvatarProps = {
  readonly pubkey: string;
  readonly name: string;
  readonly picture: PersonPicture | null;
};

/** The round that stands for a person: their initial, and over it their picture once it is there. */
export const PersonAvatar = ({ pubkey, name, picture }: PersonAvatarProps) => (
  <span class="avatar" data-colour={avatarColourIndex(pubkey)} aria-hidden="true">
    {avatarInitial(name)}
    {picture && <AvatarPicture fill={picture} />}
  </span>
);
