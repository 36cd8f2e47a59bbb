/*
 * Opens a sheet at the side of the call that shows how each other device is reached and what
 * carries the room's messages. A timer reads the details anew while the sheet is open, keeps them
 * or a sentence about the problem in variables of the sheet, and asks for a redraw. The drawing
 * itself only turns these variables into elements, so it never waits for the engine.
 */
import { every } from '../../../../../lib/flow/clock.ts';
import { openSheet } from '../../../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../../../lib/ui/sheet-page.tsx';
import { PersonAvatar } from '../../../account/profile/person-avatar.tsx';
import { labelsInRoom } from '../../../conversation/log/person-label.ts';
import type { OpenRoom } from '../../../open/open-room.ts';
import type { PeoplePhotos } from '../../call-people.ts';
import type { RoomCall } from '../../room-call.ts';
import { type CallDetails, type PersonDetails, readCallDetails } from './read-details.ts';

const REFRESH_MS = 2000;

/** Says how each device on the call is reached, for as long as it is open. */
export function openCallDetails(room: OpenRoom, call: RoomCall, photos: PeoplePhotos): void {
  const { session, page } = room;
  const { clock } = page;

  async function read(): Promise<CallDetails | null> {
    // Looked up for each reading and not once at opening, so a call that has ended in the meantime
    // gives null here, and the person reads "No active call."
    const { own, connections } = call;
    const callId = session.calls.current?.id;
    if (!own || !connections || !callId) return null;
    return readCallDetails({
      clock,
      callId,
      device: session.device,
      participants: session.participants(),
      stateOf: own.mesh.stateOf,
      helperOf: own.mesh.helperOf,
      connectionTo: connections.connectionTo,
      relays: room.transport.health(),
      node: room.access?.node?.origin ?? null,
      labelOf: labelsInRoom(session),
    });
  }

  openSheet(page.window.document, {
    id: 'callConnections',
    label: 'callConnectionsHeading',
    life: room,
    atSide: true,
    view(sheet) {
      // These live outside the function returned below, which runs at each redraw, so what was
      // read last survives from one drawing to the next.
      let details: CallDetails | null = null;
      let problem = '';
      let isReading = false;

      async function refresh(): Promise<void> {
        // A tick that comes while a reading still runs is dropped. Two readings thus never
        // overlap, and an older answer cannot replace a newer one.
        if (isReading) return;
        isReading = true;
        try {
          details = await read();
          problem = details ? '' : 'No active call.';
        } catch (error) {
          console.warn('The connections of a call cannot be read:', error);
          // The last details stay in their variable, but the view hides them as long as there is a
          // problem. The next reading that succeeds clears the sentence and shows fresh ones.
          problem = 'Connection details unavailable. Retrying…';
        }
        // Comes after a failure as well, because the catch above lets nothing through. Were it
        // left set, every later tick would return at once and the sheet would stand still.
        isReading = false;
        sheet.redraw();
      }

      // The timer ends with the sheet, not with the room, so a closed sheet asks the engine for
      // nothing more.
      sheet.onClose(every(clock, REFRESH_MS, () => void refresh()));
      // Starts the first reading without waiting for it: until it ends, the sheet shows its title
      // with neither details nor a problem.
      void refresh();
      return () => (
        <SheetPage
          id="callConnectionsHeading"
          title="Connection details"
          close={sheet.close}
          closeLabel="Close Connection details"
        >
          {problem && <p>{problem}</p>}
          {details && !problem && <Details {...details} photos={photos} />}
        </SheetPage>
      );
    },
  });
}

/**
 * The list has one entry for each device, not for each person: somebody with a phone and a laptop
 * on the call appears twice, with the same name and picture.
 */
const Details = ({ people, carrier, relays, photos }: CallDetails & { readonly photos: PeoplePhotos }) => (
  <div class="connections">
    <section>
      <h3>Media from this device</h3>
      {people.length === 0 && <p>No other devices on this call yet.</p>}
      <ul>
        {people.flatMap((person) =>
          person.devices.map((device) => <Device key={device.device} person={person} photos={photos} {...device} />),
        )}
      </ul>
    </section>
    <section>
      <h3>Room messages and signalling</h3>
      <p>{carrier}</p>
      {relays.map((line) => (
        <p key={line}>{line}</p>
      ))}
    </section>
    <p class="hint">
      Updates every two seconds while open. These are this device’s observations; another person may use a different
      route. Direct connections may run over a VPN. A server name does not verify its operator. STUN helps find
      addresses; it does not carry call media.
    </p>
  </div>
);

type DeviceProps = PersonDetails['devices'][number] & {
  readonly person: PersonDetails;
  readonly photos: PeoplePhotos;
};

const Device = ({ person: { participant, name }, photos, label, state, route, traffic, video }: DeviceProps) => (
  <li>
    <PersonAvatar pubkey={participant} name={name} picture={photos.of(participant)} />
    <h4 dir="auto">{name}</h4>
    <p class={state === 'connected' ? 'route' : 'route waiting'}>
      {label} · {state}
    </p>
    <p>{route}</p>
    <p>{traffic}</p>
    <p>{video}</p>
  </li>
);
