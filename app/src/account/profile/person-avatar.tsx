import { AvatarPicture } from '../../../../lib/ui/avatar-picture.tsx';
import { avatarColourIndex, avatarInitial } from '../../../../lib/ui/room-avatar.tsx';

type PersonAvatarProps = {
  readonly pubkey: string;
  readonly name: string;
  readonly picture: string | null;
};

/** The round that stands for a person: their initial, and over it their picture once it is there. */
export const PersonAvatar = ({ pubkey, name, picture }: PersonAvatarProps) => (
  <span class="avatar" data-colour={avatarColourIndex(pubkey)} aria-hidden="true">
    {avatarInitial(name)}
    {picture && <AvatarPicture key={picture} src={picture} />}
  </span>
);
