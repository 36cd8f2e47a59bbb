import { readFile } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { nsecEncode } from 'nostr-tools/nip19';
import { WebSocket } from 'ws';
import { sealEnvelope } from '../../lib/files/envelope.ts';
import { nowSeconds, pause, systemClock } from '../../lib/flow/clock.ts';
import { RelayPool } from '../../lib/nostr/relay-pool.ts';
import { generateDeviceKeys, localIdentity } from '../../lib/room/credentials/local-identity.ts';
import { encodePersistentInvitation } from '../../lib/room/invitations/group-invitation.ts';
import { createRoomInvitation } from '../../lib/room/invitations/invitation.ts';
import { encodeRoomLink } from '../../lib/room/links/room-link.ts';
import { generateRoomSecret } from '../../lib/room/room-keys.ts';
import { createRoomSession } from '../../lib/session/room-session.ts';
import { startFiles } from '../../testing/files.ts';
import { startPerson } from '../../testing/person.ts';
import { startRelay } from '../../testing/relay.ts';
import { certificate } from '../../testing/tls.ts';

// The picture in README.md, after a build: node scripts/with-display.mjs node scripts/run-ts.mjs tests/screens/window.ts

const PICTURE = resolve(import.meta.dirname, '../../docs/window.png');
const PHOTO = 'lanterns.png';
const [WIDTH, HEIGHT] = [1320, 860];

const HOUR = 60;
const DAY = 24 * HOUR;
const SHOWN = 'Saturday workshop';

/** The messages in Ada's rooms before she looks at them, and how many minutes ago they were sent. */
const SAID: readonly (readonly [minutesAgo: number, room: string, who: string, text: string])[] = [
  [3 * DAY, 'Flat hunt', 'Mira', 'The one with the balcony is still free'],
  [3 * DAY - 9, 'Flat hunt', 'Ada', 'Then let us see it on Thursday'],
  [DAY + 2 * HOUR, 'Neighbourhood garden', 'Oluwaseun', 'The beans are coming up'],
  [DAY + HOUR, 'Neighbourhood garden', 'Ada', 'I will water them on Friday'],
  [3 * HOUR, 'Choir', 'Jonas', 'Altos at seven, please'],
  [
    97,
    SHOWN,
    'Ben',
    'And I can pick up the big kettle on the way: the hall is just around the corner from the station.',
  ],
  [94, SHOWN, 'Ada', 'Wonderful, thank you!'],
  [52, 'Book club', 'Mira', 'Who has read it to the end?'],
  [51, 'Book club', 'Paul', 'Nearly. Don’t tell me!'],
  [31, SHOWN, 'Lina', 'Linden Street last year. Shall we hang them like this again?'],
  [29, SHOWN, 'Ada', '😍'],
  [12, 'Family', 'Lina', 'Did you get the photos?'],
  [4, SHOWN, 'Jonas', 'The plan of the hall is ready'],
];

/** All of them live through these days together, relay and servers too. */
let minutesAgo = SAID[0]?.[0] ?? 0;
const clock = { ...systemClock, nowMs: () => Date.now() - minutesAgo * 60_000 };

const relay = await startRelay({ now: () => clock.nowMs() / 1000 });
const files = await startFiles({ now: () => clock.nowMs() / 1000 });
/** A display without a mouse would show what others see only under the pointer. */
const extraFlags = ['--blink-settings=primaryHoverType=2,availableHoverTypes=2'];
const ada = await startPerson({ relay: relay.url, files: files.url, extraFlags });
const { send } = ada.shell.page();

const connect = () =>
  new RelayPool([relay.url], {
    clock,
    random: Math.random,
    openSocket: (url) => new WebSocket(url, { ca: certificate().cert }) as unknown as globalThis.WebSocket,
  });

async function goTo(minutes: number): Promise<void> {
  minutesAgo = minutes;
  await ada.evaluate(`void (window.minutesAgo = ${minutes})`);
}

/** Gives the room's link, and a function by which a member writes there. */
async function createRoom(name: string) {
  const secret = generateRoomSecret();
  const { invitation, inviterSk } = createRoomInvitation(true);
  await connect().publish(encodePersistentInvitation({ invitation, inviterSk, secret, now: nowSeconds(clock) }));
  const people = new Map<string, ReturnType<typeof createRoomSession>>();
  return {
    link: encodeRoomLink('https://example.org/j/', { invitation, relays: [relay.url], iceUrls: [], name }),
    async comesIn(who: string) {
      const device = { transport: connect(), clock, random: Math.random, deviceSk: generateDeviceKeys().secretKey };
      const person = { name: who, identity: localIdentity(generateDeviceKeys().secretKey) };
      const session = createRoomSession({ room: { secret }, device, person });
      await session.join();
      people.set(who, session);
    },
    says: (who: string, ...what: Parameters<ReturnType<typeof createRoomSession>['chat']['send']>) =>
      people.get(who)?.chat.send(...what),
  };
}

async function sealPhoto() {
  const drawing = await readFile(join(import.meta.dirname, 'lanterns.svg'), 'base64');
  const png = await ada.evaluate<string>(`new Promise((resolve) => {
    const image = new Image(960, 600);
    image.onload = () => {
      const canvas = Object.assign(document.createElement('canvas'), { width: 960, height: 600 });
      canvas.getContext('2d').drawImage(image, 0, 0, 960, 600);
      resolve(canvas.toDataURL().split(',')[1]);
    };
    image.src = 'data:image/svg+xml;base64,${drawing}';
  })`);
  const about = { name: PHOTO, type: 'image/png' };
  const { envelope, sha256, key } = sealEnvelope(Buffer.from(png, 'base64'), about);
  const bytes = Buffer.from(envelope);
  files.blobs.set(sha256, { type: '', size: bytes.length, uploaded: 0, owners: new Set(), bytes });
  return { url: `${files.url}/${sha256}`, sha256, key, size: bytes.length, ...about };
}

try {
  const source = `{
    const { now } = Date;
    window.minutesAgo = ${minutesAgo};
    const ago = () => now() - window.minutesAgo * 60_000;
    window.Date = class extends Date {
      constructor(...given) { super(...(given.length ? given : [ago()])); }
      static now = ago;
    };
  }`;
  await send('Page.enable');
  await send('Page.addScriptToEvaluateOnNewDocument', { source, runImmediately: true });
  await ada.evaluate('setTimeout(() => location.reload())');
  await pause(clock, 2000);
  await send('Emulation.setDeviceMetricsOverride', {
    width: WIDTH,
    height: HEIGHT,
    deviceScaleFactor: 1,
    mobile: false,
  });
  await ada.signsIn(nsecEncode(new Uint8Array(32).fill(0x11)));
  const rooms = new Map<string, Awaited<ReturnType<typeof createRoom>>>();
  for (const name of new Set(SAID.map(([, room]) => room))) {
    const room = await createRoom(name);
    const people = new Set(SAID.flatMap(([, where, who]) => (where === name && who !== 'Ada' ? who : [])));
    for (const who of people) await room.comesIn(who);
    await ada.opens(room.link);
    if (rooms.size === 0) await ada.fills('Your name', 'Ada Winter');
    await ada.clicks(rooms.size === 0 ? 'Continue with your Nostr account' : 'Continue as Ada Winter');
    await ada.sees(`${people.size + 1} here`);
    await ada.clicks('Close this room');
    rooms.set(name, room);
  }
  for (const [minutes, name, who, text] of SAID) {
    await goTo(minutes);
    if (who === 'Ada') {
      await ada.clicks(name);
      await ada.write(text);
      // until it is out, and what stands above it counts as read
      await pause(clock, 2500);
      await ada.clicks('Close this room');
    } else
      await rooms.get(name)?.says(who, text, text.startsWith('Linden') ? { attachments: [await sealPhoto()] } : {});
  }
  await goTo(0);
  await ada.clicks(SHOWN);
  await ada.clicks(`Open ${PHOTO}`);
  await ada.fills('Message', '');
  // what the pointer is on shows more than the rest
  await send('Input.dispatchMouseEvent', { type: 'mouseMoved', x: WIDTH / 2, y: 1 });
  await pause(clock, 3000);
  await ada.takesPicture(PICTURE);
} finally {
  await ada.close();
  await Promise.all([relay.close(), files.close()]);
}
process.exit();
