import { logoDataUrl } from '../../../../lib/chat/logo-image.ts';
import type { StillImage } from '../../../../lib/room/wire/roster-profile.ts';
import { AvatarPicture } from '../../../../lib/ui/avatar-picture.tsx';
import { avatarColourIndex, avatarInitial } from '../../../../lib/ui/room-avatar.tsx';
import type { PersonPicture } from '../../pictures/people-pictures.ts';

type PersonAvatarProps = {
  readonly pubkey: string;
  readonly name: string;
  /** What fills it, or a photo that this device has. */
  readonly picture: PersonPicture | StillImage | null;
};

/** The round that stands for a person: their initial, and over it their picture once it is there. */
export const PersonAvatar = ({ pubkey, name, picture }: PersonAvatarProps) => (
  <span class="avatar" data-colour={avatarColourIndex(pubkey)} aria-hidden="true">
    {avatarInitial(name)}
    {typeof picture === 'function' ? (
      <>
        <AvatarPicture fill={picture} />
        {picture.Ring && <picture.Ring pubkey={pubkey} />}
      </>
    ) : (
      picture && <AvatarPicture key={picture.sha256} src={logoDataUrl(picture)} />
    )}
  </span>
);
