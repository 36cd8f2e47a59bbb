import type { OpenRoom } from '../../open/open-room.ts';
import { NameForm } from '../details/name-form.tsx';
import { appearanceIn, renameOneself } from './own-appearance.ts';
import { OwnPhoto, type OwnPhotoNeeds } from './own-photo.tsx';

type AppearPageProps = {
  readonly room: OpenRoom;
  /** Asks which of their profiles the room gets. */
  shareProfile(): void;
  readonly people: OwnPhotoNeeds;
  /** Where they say who they are. */
  openAccount(): void;
};

/** How others in the room see this person, and what they can do about it. */
export function AppearPage({ room, people, shareProfile, openAccount }: AppearPageProps) {
  const { session, person, access } = room;
  const { name, isGuest } = appearanceIn(room);
  const isPaired = !isGuest && person.account.remembered?.pubkey !== session.participant;
  const rename = async (next: string) => {
    renameOneself(room, next);
    return 'Name updated in this room.';
  };
  return (
    <>
      <p>
        {isGuest
          ? 'You are here with just a name. This is a separate identity, not a Nostr account: agents may not recognise you.'
          : isPaired
            ? 'This device is paired with another one of yours, so it is here as the same person.'
            : 'You are here with your Nostr account.'}
      </p>
      <NameForm id="guestName" label="Your name" name={name ?? ''} missing="Enter a name." save={rename} />
      {!isGuest && !isPaired && !access?.policy?.quiet && (
        <>
          <OwnPhoto room={room} name={name ?? ''} people={people} />
          <section class="part" aria-labelledby="roomNostrProfile">
            <h3 id="roomNostrProfile">Your Nostr profile</h3>
            <p class="hint">Members of this room get it from you, and need not ask a server.</p>
            <button id="roomProfileShare" type="button" onClick={shareProfile}>
              Share your Nostr profile…
            </button>
          </section>
        </>
      )}
      <p>
        <button class="link-button" type="button" onClick={openAccount}>
          Account settings
        </button>
      </p>
    </>
  );
}
