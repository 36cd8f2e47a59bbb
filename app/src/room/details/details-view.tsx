import { useLayoutEffect, useRef, useState } from 'preact/hooks';
import { drawQrCanvas } from '../../../../lib/qr/draw-qr-canvas.ts';
import { encodeQr } from '../../../../lib/qr/encode-qr.ts';
import { copyField } from '../../../../lib/ui/copy-field.ts';
import { SheetPage } from '../../../../lib/ui/sheet-page.tsx';
import { PersonAvatar } from '../../account/profile/person-avatar.tsx';
import { EndRoomButton } from '../endings/end-room-button.tsx';
import type { RoomPhotos } from '../people/room-photos.ts';
import type { DeviceAdder } from './device-adder.ts';
import type { PersonRow } from './people-rows.ts';

export type RoomDetailsProps = {
  readonly title: string;
  readonly people: readonly PersonRow[];
  photoOf: RoomPhotos['of'];
  /** Whose removal is under way. */
  readonly removing: string | null;
  /** How the last removal went. */
  readonly status: string;
  /** Null where this device cannot add others. */
  readonly devices: DeviceAdder | null;
  readonly canReplaceKey: boolean;
  remove(person: PersonRow): void;
  replaceKey(): void;
  /** Null where the person cannot. */
  readonly endRoom: (() => void) | null;
  changeLogo(): void;
  close(): void;
};

export const RoomDetails = ({
  title,
  people,
  photoOf,
  removing,
  status,
  devices,
  canReplaceKey,
  remove,
  replaceKey,
  endRoom,
  changeLogo,
  close,
}: RoomDetailsProps) => (
  <SheetPage id="roomDetailsTitle" title={title} close={close}>
    <section class="part" aria-labelledby="logoTitle">
      <h3 id="logoTitle">The picture of this room</h3>
      <button id="roomLogoEdit" type="button" onClick={changeLogo}>
        Change the logo
      </button>
    </section>
    {devices && <OtherDevices devices={devices} />}
    {canReplaceKey && (
      <section class="part" aria-labelledby="sharedKeyTitle">
        <h3 id="sharedKeyTitle">Did the link reach somebody it should not?</h3>
        <button id="recoverExposedLink" type="button" onClick={replaceKey}>
          Recover from a shared room key
        </button>
      </section>
    )}
    {status && (
      <p class="hint" role="status">
        {status}
      </p>
    )}
    <ul aria-label="People in this room">
      {people.map((person) => (
        <li key={person.participant} class="row">
          <PersonAvatar pubkey={person.participant} name={person.name} picture={photoOf(person.participant)} />
          <span class="row-title" dir="auto">
            {person.name}
          </span>
          {person.notes.length > 0 && <span class="row-line">{person.notes.join(' · ')}</span>}
          {person.canBeRemoved && (
            <button
              class="row-end"
              type="button"
              aria-label={`Remove ${person.name}`}
              disabled={removing !== null}
              onClick={() => remove(person)}
            >
              {removing === person.participant ? 'Removing…' : 'Remove'}
            </button>
          )}
        </li>
      ))}
    </ul>
    {endRoom && <EndRoomButton endRoom={endRoom} />}
  </SheetPage>
);

const COPIED = 'Link copied. Open it on your other device.';
const NOT_COPIED = 'Select the link and copy it with your keyboard or touch menu.';

function OtherDevices({ devices }: { readonly devices: DeviceAdder }) {
  const add = useRef<HTMLButtonElement>(null);
  const stop = () => {
    devices.stop();
    add.current?.focus();
  };
  return (
    <section class="part" aria-labelledby="otherDevicesTitle">
      <h3 id="otherDevicesTitle">Use your phone here too</h3>
      {devices.link ? (
        <PairingLink key={devices.link} link={devices.link} stop={stop} />
      ) : (
        <button id="addDevice" ref={add} type="button" onClick={devices.start}>
          Add my phone or another device
        </button>
      )}
      <p class="hint" role="status">
        {devices.status || 'It joins as you for twelve hours, once you have approved it here.'}
      </p>
    </section>
  );
}

function PairingLink({ link, stop }: { readonly link: string; readonly stop: () => void }) {
  const field = useRef<HTMLInputElement>(null);
  const [note, say] = useState('');
  const copy = async () => {
    if (field.current) say((await copyField(field.current)) ? COPIED : NOT_COPIED);
  };
  const code = useRef<HTMLCanvasElement>(null);
  useLayoutEffect(() => {
    if (code.current) drawCode(code.current, link);
    // the button that brought it is gone
    field.current?.focus();
  }, []);

  return (
    <>
      <canvas class="pairing-code" ref={code} role="img" aria-label="The link as a code to scan" />
      <div class="field">
        <label for="pairUrl">Link for your other device</label>
        <div class="with-button">
          <input id="pairUrl" ref={field} value={link} readOnly onFocus={(event) => event.currentTarget.select()} />
          <button type="button" onClick={copy}>
            Copy
          </button>
        </div>
        {note && (
          <p class="hint" role="status">
            {note}
          </p>
        )}
      </div>
      <button type="button" onClick={stop}>
        Stop adding
      </button>
    </>
  );
}

function drawCode(canvas: HTMLCanvasElement, link: string): void {
  try {
    drawQrCanvas(canvas, encodeQr(link, 'L'));
  } catch (error) {
    // the link stands beside it
    console.warn('The pairing link could not be drawn as a code:', error);
    canvas.hidden = true;
  }
}
