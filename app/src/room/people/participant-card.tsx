import { npubEncode } from 'nostr-tools/nip19';
import { useRef, useState } from 'preact/hooks';
import type { StillImage } from '../../../../lib/room/wire/roster-profile.ts';
import { copyField } from '../../../../lib/ui/copy-field.ts';
import { openSheet } from '../../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../../lib/ui/sheet-page.tsx';
import { PersonAvatar } from '../../account/profile/person-avatar.tsx';
import type { PersonVolumes } from '../../calls/received/person-volume.ts';
import { VolumeSlider } from '../../calls/received/volume-slider.tsx';
import type { RoomCall } from '../../calls/room-call.ts';
import type { Writer } from '../../conversation/log/message-row.tsx';
import type { OpenRoom } from '../../open/open-room.ts';
import type { RoomPhotos } from './room-photos.ts';

/** Shows who somebody in the room is. */
export function openParticipantCard(
  room: OpenRoom,
  { photos, volumesFor }: { readonly photos: RoomPhotos } & Pick<RoomCall, 'volumesFor'>,
  { participant, name }: Writer,
): void {
  const { document } = room.page.window;
  openSheet(document, {
    id: 'participantCard',
    label: 'participantCardTitle',
    life: room,
    focus: '.with-button > button',
    view(sheet) {
      async function setPhoto(): Promise<void> {
        const { openLogoEditor } = await import('../../pictures/logo-editor.tsx');
        openLogoEditor(document, {
          ...{ kind: 'photo', name, life: sheet, image: photos.setHere(participant) },
          save: async (photo) => photos.set(participant, photo),
        });
      }

      sheet.onClose(photos.onChange(sheet.redraw));
      return () => (
        <ParticipantCard
          {...{ participant, name, setPhoto }}
          photo={photos.of(participant)}
          volumes={volumesFor(participant)}
          hasProfile={room.session.profileOf(participant) !== null}
          close={sheet.close}
        />
      );
    },
  });
}

type CardProps = Writer & {
  readonly photo: StillImage | null;
  /** They share their public profile with the room. */
  readonly hasProfile: boolean;
  /** Null while they are not heard. */
  readonly volumes: PersonVolumes | null;
  setPhoto(): void;
  close(): void;
};

const ParticipantCard = ({ participant, name, photo, hasProfile, volumes, setPhoto, close }: CardProps) => (
  <SheetPage
    id="participantCardTitle"
    title="Participant details"
    close={close}
    closeLabel="Close participant details"
    buttons={
      <button type="button" onClick={setPhoto}>
        Set photo on this device
      </button>
    }
  >
    <div class="person-head">
      <PersonAvatar pubkey={participant} name={name} picture={photo} />
      <h3 dir="auto">{name}</h3>
      <p class="hint">{hasProfile ? 'Nostr profile · names and pictures are self-reported.' : 'Room participant'}</p>
    </div>
    {volumes && <VolumeSlider participant={participant} name={name} volumes={volumes} />}
    <Npub npub={npubEncode(participant)} />
  </SheetPage>
);

function Npub({ npub }: { readonly npub: string }) {
  const field = useRef<HTMLInputElement>(null);
  const [label, setLabel] = useState('Copy npub');
  const copy = async () => {
    if (field.current) setLabel((await copyField(field.current)) ? 'Copied npub' : 'Copy failed');
  };
  return (
    <div class="field">
      <label for="participantNpub">npub</label>
      <div class="with-button">
        <input
          id="participantNpub"
          ref={field}
          value={npub}
          readOnly
          onFocus={(event) => event.currentTarget.select()}
        />
        <button type="button" onClick={copy}>
          {label}
        </button>
      </div>
    </div>
  );
}
