import { openAssignmentLog } from '../../../lib/assignments/assignment-log.ts';
import { type AgentRoom, createAgentRoom } from '../../../lib/board/agents/agent-room.ts';
import { forgetTasksIn, taskRecords } from '../../../lib/board/agents/task-records.ts';
import { loadLocalIdentity } from '../../../lib/board/keys/local-identity.ts';
import { ASSIGNMENTS_CHANNEL } from '../../../lib/chat/message.ts';
import { wipe } from '../../../lib/crypto/bytes.ts';
import { hmacSha256 } from '../../../lib/crypto/hash.ts';
import { type Clock, nowSeconds, pause } from '../../../lib/flow/clock.ts';
import { createLife, type Life } from '../../../lib/flow/life.ts';
import { RelayPool } from '../../../lib/nostr/relay-pool.ts';
import { parseRoomLink } from '../../../lib/room/links/room-link.ts';
import { type JoinedRoom, joinRoomAgent } from '../../../lib/session/agent/join-room.ts';
import type { PersonBoards } from '../boards/person-boards.ts';

const LONGEST_LINK = 32_768;
const DISPLAY_NAME = 'Plosket';
/** A computer may start with a date that lies ahead, and what is deleted does not come back. */
const DATE_SETTLES_MS = 120_000;

/** Goes into a room as the person, for one card. Where no chat page lends one, they choose it by its invitation. */
export async function connectAgentRoom(
  { person, database, device: installation, clock }: PersonBoards,
  link: string,
  signal: AbortSignal,
): Promise<AgentRoom> {
  if (!link) throw new Error('Enter the chosen room invitation');
  if (link.length > LONGEST_LINK) throw new Error('Room invitation is too long');
  if (parseRoomLink(link).pairingCode) throw new Error('Use a room invitation, not a device-pairing link');
  const life = createLife();
  const end = () => void life.close();
  /** How long the room has to be found destroyed. Null while the room does not destroy itself. */
  let destroyedAfterMs: number | null = null;
  function destroyed(afterMs: number): void {
    destroyedAfterMs = afterMs;
    end();
  }
  for (const each of [signal, person.signal]) each.addEventListener('abort', end, { signal: life.signal });
  try {
    await holdAlone(`plosket-agent-connection:${person.pubkey}:${installation}`, life);
    const { secretKey } = await loadLocalIdentity(database, 'device');
    const joined = await joinRoomAgent({
      link,
      clock,
      random: Math.random,
      openTransport: (relays) =>
        new RelayPool(relays, { clock, random: Math.random, openSocket: (url) => new WebSocket(url) }),
      name: DISPLAY_NAME,
      identity: person.signer,
      // the device has the same key each time that it comes back
      deviceKeyFor: (roomId) => hmacSha256(secretKey, `plosket/quendle-device/v1:${person.pubkey}:${roomId}`),
      agent: null,
      on: {
        removed: end,
        closed: ({ destruct }) => (destruct ? destroyed(0) : end()),
        ended: () => destroyed(DATE_SETTLES_MS),
      },
    }).finally(() => wipe(secretKey));
    life.onClose(async () => {
      await joined.leave();
      if (destroyedAfterMs !== null) void deleteTraces(joined, person.pubkey, clock, destroyedAfterMs).catch(warn);
    });
    const { session, endsAt, destructs } = joined;
    const { roomId, participant, device } = session;
    if (!life.current()) throw new Error('Room access or sign-in changed');
    const log = openAssignmentLog({
      channel: session.dataChannel(ASSIGNMENTS_CHANNEL),
      records: taskRecords(person.pubkey, roomId),
      participant,
      device,
      signer: person.signer,
    });
    const needs = { session, log, clock, isQuiet: false, label: null, endsAt, destructs, signal: life.signal };
    return Object.assign(createAgentRoom(needs), { close: life.close });
  } catch (error) {
    await life.close();
    throw error;
  }
}

/** Deletes what this person has of a room that destroys itself, and what they have written there, as every member's program does. */
async function deleteTraces(
  { session, endsAt, deleteOwnEvents }: JoinedRoom,
  person: string,
  clock: Clock,
  afterMs: number,
): Promise<void> {
  if (afterMs > 0) {
    await pause(clock, afterMs);
    if (endsAt === null || nowSeconds(clock) < endsAt) return;
  }
  await forgetTasksIn(person, session.roomId);
  const { unfinished } = await deleteOwnEvents();
  if (unfinished.length > 0) warn(`not asked everywhere: ${unfinished.join(', ')}`);
}

const warn = (error: unknown) =>
  console.warn('What was left in a room that destroyed itself could not all be deleted:', error);

/** Two windows would be one device there that says two things. */
function holdAlone(name: string, life: Life): Promise<void> {
  const released = new Promise<void>((release) => life.onClose(release));
  return new Promise((resolve, reject) => {
    const hold = async (lock: Lock | null) => {
      if (!lock) throw new Error('Another agent room is open in a Plosket tab');
      resolve();
      await released;
    };
    navigator.locks.request(name, { ifAvailable: true }, hold).catch(reject);
  });
}
