import { CONTROL_CHANNEL } from '../../../lib/chat/logo-image.ts';
import { wipe } from '../../../lib/crypto/bytes.ts';
import type { Grantee } from '../../../lib/device-link/grant-event.ts';
import type { Box } from '../../../lib/device-link/ports.ts';
import { nowSeconds } from '../../../lib/flow/clock.ts';
import type { NostrEvent } from '../../../lib/nostr/event.ts';
import { deriveChannel, deriveRoom } from '../../../lib/room/room-keys.ts';
import { sealRosterEntry } from '../../../lib/room/wire/roster-event.ts';
import type { OpenRoom } from '../open/open-room.ts';
import { roomDeviceKey } from '../records/device-records.ts';
import type { ActivationRequest } from './activation.ts';

/** What the person looks at before they let it in. */
type OtherDevice = Grantee & { readonly label: string };

export type RequestedRoom = Omit<ActivationRequest, 'box' | 'guests'> & { readonly devices: readonly OtherDevice[] };

/** Conversations that go along: the room's own, what its programs tell each other, and what is said beside its board. */
const CHANNELS = [CONTROL_CHANNEL, 'board'];

/** Says of another window of this device, which never was there, that it has left. */
const NO_WINDOW = '00000000';

/** What activation has to know of the open room. Throws the sentence that says why it cannot go elsewhere now. */
export function requestFor(room: OpenRoom, isOnCall: boolean): RequestedRoom {
  const { session, person, access } = room;
  const account = person.account.current?.pubkey;
  if (!account || !access) {
    throw new Error('Open this room with its signed-in account before changing Yarnel routing.');
  }
  if (session.participant !== account) throw new Error('Join this room as your signed-in account first.');
  if (isOnCall) throw new Error('Finish pending work and leave calls before changing this room’s route.');
  if (session.epoch !== 0) {
    throw new Error(
      'This activation journey currently supports text rooms before their first rekey. Later epochs need separately granted scopes.',
    );
  }
  const { roomId, roomKey } = deriveRoom(access.secret);
  const scopes = [roomId, ...CHANNELS.map((name) => deriveChannel({ id: roomId, key: roomKey }, name).id)];
  wipe(roomKey);
  const nameOf = (participant: string) =>
    session.participants().find((each) => each.participant === participant)?.name ?? participant.slice(0, 12);
  return {
    account,
    room: roomId,
    device: session.device,
    scopes,
    aliases: [],
    devices: session
      .relayDevices()
      .filter(({ device }) => device !== session.device)
      .map(({ participant, device }) => ({ persona: participant, device, label: nameOf(participant) })),
    readiness: () => lastWord(room),
  };
}

export const boxLabel = ({ eventUrl }: Box, index: number): string =>
  eventUrl.startsWith('wss://')
    ? `Standalone Vurn · ${new URL(eventUrl).host}`
    : `Paired Yarnel ${index + 1} · ${eventUrl.slice('ws://'.length, 'ws://'.length + 12)}…`;

async function lastWord({ session, person, page, access }: OpenRoom): Promise<NostrEvent> {
  const now = nowSeconds(page.clock);
  const credential = await session.ensureCredential().catch((cause: unknown) => {
    throw new Error('Join the room once with this account to establish its device credential.', { cause });
  });
  const deviceSk = roomDeviceKey(person.records, session.roomId, now, session.device);
  const { roomId: id, roomKey: key } = deriveRoom(access?.secret ?? new Uint8Array());
  const { participant, device } = session;
  const entry = { participant, device, sid: NO_WINDOW, updatedAt: now, tracks: [], claims: new Map(), credential };
  try {
    const expiresAt = access?.endsAt ?? undefined;
    return sealRosterEntry({ ...entry, reply: true, left: true }, { epoch: { id, key }, deviceSk, expiresAt });
  } finally {
    wipe(deviceSk);
    wipe(key);
  }
}
