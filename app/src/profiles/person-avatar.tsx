import { avatarColourIndex, avatarInitial } from '../ui/room-avatar.tsx';

type PersonAvatarProps = {
  readonly pubkey: string;
  readonly name: string;
  readonly picture: string | null;
};

/** The round that stands for a person: their initial, and over it their picture once it is there. */
export const PersonAvatar = ({ pubkey, name, picture }: PersonAvatarProps) => (
  <span class="room-avatar" data-colour={avatarColourIndex(pubkey)} aria-hidden="true">
    {avatarInitial(name)}
    {picture && (
      <img
        key={picture}
        class="person-picture"
        src={picture}
        alt=""
        loading="lazy"
        referrerpolicy="no-referrer"
        onLoad={({ currentTarget }) => currentTarget.classList.add('loaded')}
      />
    )}
  </span>
);
