/*
 * Draws the section in which a person chooses the picture that their rooms see. The picture on
 * display comes from the session's own profile entry, while a choice goes out through
 * `choosePhoto`, so the component itself keeps nothing but an error text. Changing goes by way of
 * the logo editor; going back to the public picture happens right here.
 */
import { useState } from 'preact/hooks';
import { messageOf } from '../../../../lib/message-of.ts';
import type { ActingPerson } from '../../account/acting-person.ts';
import { PersonAvatar } from '../../account/profile/person-avatar.tsx';
import type { OpenRoom } from '../../open/open-room.ts';

export type OwnPhotoNeeds = Pick<ActingPerson, 'photo'>;

type OwnPhotoProps = {
  readonly room: OpenRoom;
  readonly name: string;
  readonly people: OwnPhotoNeeds;
};

/** Which picture of themselves a person shows to their rooms. */
export function OwnPhoto({ room, name, people }: OwnPhotoProps) {
  const { session, page } = room;
  const { participant } = session;
  const { choosePhoto, hasChosenPhoto } = people.photo;
  const [problem, setProblem] = useState('');
  const image = session.profileOf(participant)?.photo ?? null;

  // Imports the editor at the first click, so that drawing this section does not load it.
  async function change(): Promise<void> {
    const { openLogoEditor } = await import('../../pictures/logo-editor.tsx');
    // Null from the editor means no picture at all and is kept as 'none', which differs from the
    // 'public' of `showPublic`. Being async, it hands a throw on as a rejected promise.
    const save = async (photo: typeof image) => choosePhoto(participant, photo ?? 'none');
    openLogoEditor(page.window.document, { kind: 'ownPhoto', name, image, life: room, save });
  }

  function showPublic(): void {
    try {
      choosePhoto(participant, 'public');
      // Reached only if the choice did not throw, so an earlier message stays until a choice
      // succeeds.
      setProblem('');
    } catch (error) {
      setProblem(messageOf(error));
    }
  }

  return (
    <section class="part" aria-labelledby="ownPhoto">
      <h3 id="ownPhoto">Your photo</h3>
      <div class="own-photo">
        <PersonAvatar pubkey={participant} name={name} picture={image} />
        <button id="changeOwnPhoto" type="button" onClick={change}>
          Change photo…
        </button>
      </div>
      {hasChosenPhoto(participant) ? (
        <button class="link-button" type="button" onClick={showPublic}>
          Use the picture of your Nostr profile
        </button>
      ) : (
        <p class="hint">Your rooms see the picture of your Nostr profile until you choose another one, or none.</p>
      )}
      <p class="error" role="status">
        {problem}
      </p>
    </section>
  );
}
