/*
 * Opens a sheet about one participant and keeps it up to date while it is open.
 * `openParticipantCard` holds the changing state in its closure and turns the room's parts into
 * plain values and callbacks, which `ParticipantCard` lays out, leaving out optional parts whose
 * value is null. A change of photos or checks, or a step in opening a conversation, calls
 * `sheet.redraw()`, and the drawing then reads the current values again. `Copied` keeps the text
 * of its button to itself.
 */
import { npubEncode } from 'nostr-tools/nip19';
import { useRef, useState } from 'preact/hooks';
import type { Seconds } from '../../../../lib/flow/clock.ts';
import { messageOf } from '../../../../lib/message-of.ts';
import type { StillImage } from '../../../../lib/room/wire/roster-profile.ts';
import { copyField } from '../../../../lib/ui/copy-field.ts';
import { formatDate } from '../../../../lib/ui/dates.ts';
import { openSheet } from '../../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../../lib/ui/sheet-page.tsx';
import { PersonAvatar } from '../../account/profile/person-avatar.tsx';
import { shortNpub } from '../../account/short-npub.ts';
import type { PersonVolumes } from '../../calls/received/person-volume.ts';
import { VolumeSlider } from '../../calls/received/volume-slider.tsx';
import type { RoomCall } from '../../calls/room-call.ts';
import type { Writer } from '../../conversation/log/message-row.tsx';
import type { OpenRoom } from '../../open/open-room.ts';
import { type CheckChip, CheckChipButton } from '../../people/check-chip.tsx';
import type { Contact } from '../../people/contact-book.ts';
import type { KeyChecks } from '../checks/key-checks.ts';
import type { RoomPhotos } from './room-photos.ts';

/**
 * What the card asks of its surroundings. Photo, chip, contact card, address and volumes are read
 * at each drawing; the three offers at the end are asked for once, when the sheet is set up, so a
 * later change in what is offered does not reach an open card.
 */
export type ParticipantCardNeeds = Pick<RoomCall, 'volumesFor'> & {
  readonly photos: RoomPhotos;
  readonly checks: Pick<KeyChecks, 'chipOf' | 'onChange'>;
  /** The contact card that they have handed to this person. */
  cardOf(participant: string): Pick<Contact, 'name' | 'readAt'> | null;
  /** Their Nostr address, once its domain has confirmed it. Nobody is asked for it. */
  addressOf(participant: string): string | null;
  /** Gives what opens a chat of the two, or says why it did not; null where that is not offered. */
  messagePrivately(person: Writer): (() => Promise<string | null>) | null;
  /** The same of a quiet one. */
  messageQuietly(person: Writer): (() => Promise<string | null>) | null;
  /** Gives what lets this person choose a room for them; null where that is not offered. */
  inviteToRoom(person: Writer): (() => void) | null;
};

/** Shows who somebody in the room is, and what this person can do about them. */
export function openParticipantCard(
  room: OpenRoom,
  {
    photos,
    volumesFor,
    checks,
    cardOf,
    addressOf,
    messagePrivately,
    messageQuietly,
    inviteToRoom,
  }: ParticipantCardNeeds,
  { participant, name }: Writer,
): void {
  const { document } = room.page.window;
  // The sheet lives no longer than the room, so leaving the room also ends the card and whatever
  // is tied to it.
  openSheet(document, {
    id: 'participantCard',
    label: 'participantCardTitle',
    life: room,
    focus: '.with-button > button',
    // The body sets things up and returns the function that draws. State and listeners belong in
    // the body; inside the returned function they would be made again at each redraw.
    view(sheet) {
      async function setPhoto(): Promise<void> {
        const { openLogoEditor } = await import('../../pictures/logo-editor.tsx');
        // The editor starts from `setHere`, not `of`: a photo that the participant shares must not
        // look like one that was set on this device. Its life is the sheet, so it goes when the
        // card goes.
        openLogoEditor(document, {
          kind: 'photo',
          name,
          life: sheet,
          image: photos.setHere(participant),
          save: async (photo) => photos.set(participant, photo),
        });
      }

      // Null here leaves the matching button out of the card.
      const openChat = messagePrivately({ participant, name });
      const beginQuietly = messageQuietly({ participant, name });
      const chooseRoom = inviteToRoom({ participant, name });
      // These two stand outside the drawing function so that they outlast a redraw. As plain
      // variables they change nothing on screen until `sheet.redraw()` is called.
      let isOpening = false;
      let note = '';

      /** The card stays before the room meanwhile: whoever wrote there would tell everybody. */
      async function writeAlone(open: () => Promise<string | null>, kind: 'private' | 'quiet'): Promise<void> {
        // Set before the first redraw, so that both message buttons are disabled while one
        // conversation is being opened and a second click cannot start another.
        isOpening = true;
        note = `Opening your ${kind} conversation with ${name}…`;
        sheet.redraw();
        // Two kinds of failure end as one text: a reason that `open` returns, and an error that it
        // throws, which `messageOf` puts into words. Null alone means success.
        const problem = await sheet.stayOpenFor(open()).catch(messageOf);
        if (problem === null) return sheet.close({ returnFocus: false });
        // After a failure the buttons work again and the reason takes the place of the progress
        // note, so the person can retry from the same card.
        isOpening = false;
        note = problem;
        sheet.redraw();
      }

      // Both subscriptions end with the sheet; otherwise the photos and checks of the room would
      // go on redrawing a card that is closed.
      sheet.onClose(photos.onChange(sheet.redraw));
      sheet.onClose(checks.onChange(sheet.redraw));
      return () => (
        <ParticipantCard
          participant={participant}
          name={name}
          setPhoto={setPhoto}
          check={checks.chipOf(participant)}
          card={cardOf(participant)}
          address={addressOf(participant)}
          isOpening={isOpening}
          note={note}
          writeAlone={openChat && (() => void writeAlone(openChat, 'private'))}
          writeQuietly={beginQuietly && (() => void writeAlone(beginQuietly, 'quiet'))}
          invite={
            chooseRoom &&
            (() => {
              // The card goes first, without handing the focus back, so that the choice of a room
              // opens with the card out of its way.
              sheet.close({ returnFocus: false });
              chooseRoom();
            })
          }
          photo={photos.of(participant)}
          volumes={volumesFor(participant)}
          hasProfile={room.session.profileOf(participant) !== null}
          close={sheet.close}
        />
      );
    },
  });
}

/**
 * Tooltip of the quiet button, telling the person why such a message takes longer.
 */
const QUIET = 'Every message waits some minutes for its slot, and relays cannot tell whether anything was said.';

/**
 * The values of one drawing. The component changes none of them: its buttons call back, and a
 * redraw brings new props.
 */
type CardProps = Writer & {
  readonly photo: StillImage | null;
  /** They share their public profile with the room. */
  readonly hasProfile: boolean;
  /** Null while they are not heard. */
  readonly volumes: PersonVolumes | null;
  /**
   * Null leaves the chip out. The card compares the label with the exact text 'not checked' to
   * show 'Is this really them?' instead, so a new wording has to change in both places.
   */
  readonly check: CheckChip | null;
  /**
   * If the contact card carries no name, the shortened key is shown after 'card:'.
   */
  readonly card: ReturnType<ParticipantCardNeeds['cardOf']>;
  readonly address: string | null;
  /**
   * Disables the two message buttons only; setting a photo, inviting and closing remain possible.
   */
  readonly isOpening: boolean;
  /** How it stands with the chat of the two. */
  readonly note: string;
  readonly writeAlone: (() => void) | null;
  readonly writeQuietly: (() => void) | null;
  readonly invite: (() => void) | null;
  setPhoto(): void;
  close(): void;
};

/**
 * The props not named here are gathered in `actions`, which therefore also holds `isOpening` and
 * `note` beside the callbacks.
 */
const ParticipantCard = ({
  participant,
  name,
  photo,
  hasProfile,
  volumes,
  check,
  card,
  address,
  ...actions
}: CardProps) => (
  <SheetPage
    id="participantCardTitle"
    title="Participant details"
    close={actions.close}
    closeLabel="Close participant details"
    buttons={
      <>
        <button type="button" onClick={actions.setPhoto}>
          Set photo on this device
        </button>
        {actions.invite && (
          <button type="button" aria-label={`Invite ${name} to a room`} onClick={actions.invite}>
            Invite to a room
          </button>
        )}
        {actions.writeQuietly && (
          <button
            type="button"
            aria-label={`Message ${name} quietly`}
            title={QUIET}
            disabled={actions.isOpening}
            onClick={actions.writeQuietly}
          >
            Message quietly
          </button>
        )}
        {actions.writeAlone && (
          <button class="primary" type="button" disabled={actions.isOpening} onClick={actions.writeAlone}>
            Message privately
          </button>
        )}
      </>
    }
  >
    <div class="person-head">
      <PersonAvatar pubkey={participant} name={name} picture={photo} />
      <h3 dir="auto">{name}</h3>
      <p class="hint">{hasProfile ? 'Nostr profile · names and pictures are self-reported.' : 'Room participant'}</p>
      {card && (
        <p class="hint" title={heldCard(card.readAt)}>
          card: {card.name ?? shortNpub(participant)}
        </p>
      )}
      {check && (
        <CheckChipButton {...check} label={check.label === 'not checked' ? 'Is this really them?' : check.label} />
      )}
    </div>
    {volumes && <VolumeSlider participant={participant} name={name} volumes={volumes} />}
    <Copied id="participantNpub" label="npub" text={npubEncode(participant)} />
    {address && (
      <Copied
        id="participantAddress"
        label="NIP-05"
        text={address}
        hint="NIP-05: the address domain maps this public key."
      />
    )}
    <p class="hint" role="status">
      {actions.note}
    </p>
  </SheetPage>
);

const heldCard = (readAt: Seconds) =>
  `You hold this person’s contact card, read ${formatDate(readAt)}. Its name is theirs to claim, like any other; the key is what the card binds.`;

/**
 * `id` ties the label to its input, so it must be unique in the page.
 */
type CopiedProps = {
  readonly id: string;
  readonly label: string;
  readonly text: string;
  readonly hint?: string;
};

function Copied({ id, label, text, hint }: CopiedProps) {
  const field = useRef<HTMLInputElement>(null);
  // The button's own text serves as the answer: for the label 'npub' it goes from 'Copy npub' to
  // 'Copied npub' or 'Copy failed', and stays so until the next click. The first text is taken
  // from the label once, when the field is first drawn.
  const [said, setSaid] = useState(`Copy ${label}`);
  const copy = async () => {
    // The ref is null while the input is not on the page; then there is nothing to copy and the
    // text stays as it is.
    if (field.current) setSaid((await copyField(field.current)) ? `Copied ${label}` : 'Copy failed');
  };
  return (
    <div class="field">
      <label for={id}>{label}</label>
      <div class="with-button">
        <input id={id} ref={field} value={text} readOnly onFocus={(event) => event.currentTarget.select()} />
        <button type="button" onClick={copy}>
          {said}
        </button>
      </div>
      {hint && <p class="hint">{hint}</p>}
    </div>
  );
}
