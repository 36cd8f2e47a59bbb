import { verifyEvent } from 'nostr-tools/pure';
import { WebSocket } from 'ws';
import { sealChatMessage } from '../lib/chat/envelope.ts';
import { PUBLIC_WEB_HOST } from '../lib/config/endpoints.ts';
import { randomBytes, toHex } from '../lib/crypto/bytes.ts';
import { nowSeconds, systemClock } from '../lib/flow/clock.ts';
import type { NostrEvent } from '../lib/nostr/event.ts';
import { createDeviceCredential } from '../lib/room/credentials/device-credential.ts';
import { generateDeviceKeys, localIdentity } from '../lib/room/credentials/local-identity.ts';
import { KINDS, ROOM_EVENT_KINDS } from '../lib/room/kinds.ts';
import { encodeRoomLink } from '../lib/room/links/room-link.ts';
import { deriveRoom, generateRoomSecret } from '../lib/room/room-keys.ts';
import { sealRosterEntry } from '../lib/room/wire/roster-event.ts';
import { startPerson } from '../testing/person.ts';
import type { Program } from '../testing/program.ts';
import { startRelay } from '../testing/relay.ts';
import { certificate } from '../testing/tls.ts';
import { whenDrawn } from './when-drawn.ts';

/** Milliseconds from the press on a room to its first message on screen, and to fetch and check the same messages. */
export type JoinTime = { readonly program: number; readonly bare: number };

type Member = Awaited<ReturnType<typeof createMember>>;

const MESSAGES = 400;
const SECONDS_BETWEEN = 60;
const HOUR = 3600;

/** Somebody comes back, again and again, into a room in which so many others have written and are here now. */
export async function timeJoins(members: number, runs: number): Promise<readonly JoinTime[]> {
  const relay = await startRelay();
  const secret = generateRoomSecret();
  const room = deriveRoom(secret);
  const people = await Promise.all(Array.from({ length: members }, () => createMember(room.roomId)));
  const socket = new WebSocket(relay.url, { ca: certificate().cert });
  await new Promise((resolve, reject) => socket.once('open', resolve).once('error', reject));
  for (const event of conversation(room, people)) socket.send(JSON.stringify(['EVENT', event]));
  const person = await startPerson({ relay: relay.url });
  try {
    const link = encodeRoomLink(`https://${PUBLIC_WEB_HOST}/j/`, { secret, relays: [relay.url], iceUrls: [] });
    await person.joins(link, 'Ada');
    await person.sees('What was said last');

    const times: JoinTime[] = [];
    for (let run = 0; run < runs; run++) {
      await person.clicks('Close this room');
      await loadAnew(person);
      await person.sees('Choose a room');
      const stopAnswering = answerNewcomers(socket, room, people);
      const inProgram = await enter(person);
      stopAnswering();
      times.push({ program: inProgram, bare: await fetchAndCheck(socket, room.roomId) });
    }
    return times;
  } finally {
    socket.close();
    await person.close();
    await relay.close();
  }
}

async function createMember(roomId: string) {
  const { secretKey: deviceSk, pubkey: device } = generateDeviceKeys();
  const identity = localIdentity(generateDeviceKeys().secretKey);
  const now = nowSeconds(systemClock);
  const terms = { identity, devicePubkey: device, roomId, now: now - 12 * HOUR, expiresAt: now + HOUR };
  return { deviceSk, device, participant: identity.pubkey, credential: await createDeviceCredential(terms) };
}

type Room = ReturnType<typeof deriveRoom>;

function conversation({ roomId, roomKey }: Room, people: readonly Member[]): readonly NostrEvent[] {
  const begin = nowSeconds(systemClock) - MESSAGES * SECONDS_BETWEEN;
  return Array.from({ length: MESSAGES }, (_, index) => {
    const { deviceSk, ...who } = people[index % people.length] as Member;
    const text = index === MESSAGES - 1 ? 'What was said last' : `Line ${index} of what has been said here so far`;
    const message = { ...who, id: toHex(randomBytes(16)), text, sentAt: begin + index * SECONDS_BETWEEN };
    return sealChatMessage(message, { stream: { id: roomId, key: roomKey }, deviceSk });
  });
}

/** As everybody's program does: whoever comes hears from all who are here. */
function answerNewcomers(socket: WebSocket, { roomId, roomKey }: Room, people: readonly Member[]): () => void {
  const updatedAt = nowSeconds(systemClock);
  const answers = people.map(({ deviceSk, ...who }) => {
    const entry = { ...who, updatedAt, tracks: [], claims: new Map<string, number>(), reply: true as const };
    return JSON.stringify(['EVENT', sealRosterEntry(entry, { epoch: { id: roomId, key: roomKey }, deviceSk })]);
  });
  const listen = (data: unknown) => {
    if (!String(data).startsWith('["EVENT","newcomers"')) return;
    socket.off('message', listen);
    for (const answer of answers) socket.send(answer);
  };
  socket.on('message', listen);
  const filter = { kinds: [ROOM_EVENT_KINDS.ROSTER], '#d': [roomId], limit: 0 };
  socket.send(JSON.stringify(['REQ', 'newcomers', filter]));
  return () => {
    socket.off('message', listen);
    socket.send(JSON.stringify(['CLOSE', 'newcomers']));
  };
}

/** A page that goes on would know the messages that it has checked before. */
async function loadAnew({ evaluate }: Pick<Program, 'evaluate'>): Promise<void> {
  await evaluate(`isOldPage = true, setTimeout(() => location.reload())`);
  const isOldPage = () => evaluate<boolean>('globalThis.isOldPage === true').catch(() => true);
  while (await isOldPage()) await new Promise((resolve) => setTimeout(resolve, 20));
}

/** From the press to the picture in which the first message stands. */
const enter = ({ evaluate }: Pick<Program, 'evaluate'>): Promise<number> =>
  evaluate<number>(`(async () => {
    const drawn = ${whenDrawn(`log.querySelector('.msg')`)};
    const pressed = Date.now();
    document.querySelector('.open-room').click();
    return await drawn - pressed;
  })()`);

function fetchAndCheck(socket: WebSocket, roomId: string): Promise<number> {
  return new Promise((resolve, reject) => {
    const begun = performance.now();
    let checked = 0;
    socket.on('message', function take(data) {
      const [type, question, event] = JSON.parse(String(data));
      if (question !== 'all') return;
      if (type === 'EVENT' && verifyEvent(event)) checked++;
      if (type !== 'EOSE') return;
      socket.off('message', take);
      if (checked === MESSAGES) resolve(performance.now() - begun);
      else reject(new Error(`The relay gave ${checked} good messages of ${MESSAGES}.`));
    });
    socket.send(JSON.stringify(['REQ', 'all', { kinds: [KINDS.CHAT], '#d': [roomId], limit: MESSAGES }]));
  });
}
