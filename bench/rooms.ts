import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { KINDS } from '../lib/room/kinds.ts';
import { createLivedInRoom, DAY } from '../testing/lived-in-room.ts';
import { certificate, publicKeyHash } from '../testing/tls.ts';
import { keepRooms } from './keep-rooms.ts';
import { startWithNpm, timeBareNpm } from './npm.ts';
import { fetchAndCheck, openSocket, publish, startDistantRelay, untilSilent } from './relay.ts';
import { inNewFolder, PROGRAM, startBareEngine } from './start.ts';
import { startWatched } from './watched-program.ts';
import { whenDrawn } from './when-drawn.ts';

/** Milliseconds from the command, and kilobytes from the relay. */
export type RoomsTimes = {
  readonly firstPicture: number;
  readonly list: number;
  /** The same of somebody without rooms. */
  readonly emptyList: number;
  /** The last words of all rooms stand in the list. */
  readonly news: number;
  readonly newsSent: number;
  /** `npm start` to the list. */
  readonly npmStart: number;
  readonly bareEngine: number;
  /** `npm run` with a script that does nothing, then the bare engine. */
  readonly bareNpmStart: number;
  /** A plain socket fetches and checks all that was said in the rooms. */
  readonly bareNews: number;
  readonly bareNewsSent: number;
};

type Relay = Awaited<ReturnType<typeof startDistantRelay>>;

/** Messages of 20 days in each room. The person has read the first ones. */
const SAID = 30;
const READ = 5;

/** Somebody with so many rooms starts the program, again and again. In between, others write in each of them. */
export async function timeRooms(count: number, runs: number): Promise<readonly RoomsTimes[]> {
  const relay = await startDistantRelay();
  const socket = await openSocket(relay.url);
  const rooms = Array.from({ length: count }, (_, index) => createLivedInRoom(relay.url, { name: `Room ${index}` }));
  const everything = rooms.map(({ roomId }) => ({ kinds: [KINDS.CHAT], '#d': [roomId] }));

  async function writeInAll(messages: number, seconds: number, lastWords: string) {
    const talks = await Promise.all(rooms.map(({ talk }) => talk(messages, seconds, lastWords)));
    await publish(socket, talks.flat());
    return talks;
  }

  async function visit(folder: string, run: number): Promise<RoomsTimes> {
    const profile = join(folder, 'profile');
    const lastWords = `News ${run}`;
    await writeInAll(1, 0, lastWords);
    const program = await startToNews(profile, relay, { count, lastWords });
    const sentBefore = relay.bytesSent;
    const bareNews = await fetchAndCheck(socket, everything, count * (SAID + run));
    const bareNewsSent = (relay.bytesSent - sentBefore) / 1000;
    const emptyList = await startToEmptyList(join(folder, 'nobody'));
    const npmStart = await npmStartToList(profile, join(folder, 'services'), count);
    const bareNpm = await timeBareNpm(folder);
    const engine = await startBareEngine(join(folder, 'engine'));
    await engine.close();
    const bareEngine = engine.milliseconds;
    return { ...program, emptyList, npmStart, bareEngine, bareNpmStart: bareNpm + bareEngine, bareNews, bareNewsSent };
  }

  try {
    return await inNewFolder(async (folder) => {
      const talks = await writeInAll(SAID, 20 * DAY, 'See you');
      const kept = rooms.map(({ roomId, link }, index) => ({ roomId, link, events: talks[index] ?? [], read: READ }));
      await keepRooms(join(folder, 'profile'), kept);
      const visits: RoomsTimes[] = [];
      for (let run = 1; run <= runs; run++) visits.push(await visit(folder, run));
      return visits;
    });
  } finally {
    socket.close();
    await relay.close();
  }
}

async function startToNews(profile: string, relay: Relay, { count, lastWords }: { count: number; lastWords: string }) {
  const services = join(profile, 'services.json');
  const servers = { relays: [relay.url], fileServers: [NO_SERVER] };
  await writeFile(services, JSON.stringify({ ...servers, certificate: publicKeyHash(certificate().cert) }));

  const sentBefore = relay.bytesSent;
  const command = [process.execPath, PROGRAM, `--user-data-dir=${profile}`] as const;
  const program = await startWatched(profile, command, { QUENDLE_DESKTOP_SERVICES: services });
  try {
    const { began, evaluate } = program;
    const list = (await evaluate<number>(whenListed(count))) - began;
    const firstPicture = (await evaluate<number>(FIRST_PICTURE)) - began;
    const isTold = `document.getElementById('rooms').textContent.split('${lastWords}').length > ${count}`;
    const news = (await evaluate<number>(whenDrawn(isTold))) - began;
    await untilSilent(relay);
    return { firstPicture, list, news, newsSent: (relay.bytesSent - sentBefore) / 1000 };
  } finally {
    await program.close();
  }
}

async function startToEmptyList(profile: string): Promise<number> {
  await mkdir(profile, { recursive: true });
  const program = await startWatched(profile, [process.execPath, PROGRAM, `--user-data-dir=${profile}`], {});
  try {
    return (await program.evaluate<number>(whenDrawn(HAS_NO_ROOMS))) - program.began;
  } finally {
    await program.close();
  }
}

async function npmStartToList(profile: string, services: string, count: number): Promise<number> {
  const program = await startWithNpm(profile, services);
  try {
    return (await program.evaluate<number>(whenListed(count))) - program.began;
  } finally {
    await program.close();
  }
}

/** Nobody listens there. */
const NO_SERVER = 'https://127.0.0.1:9';

const HAS_NO_ROOMS = `document.querySelector('#rooms > .empty') !== null`;
const whenListed = (count: number) => whenDrawn(`document.querySelectorAll('.roomRow > .open').length === ${count}`);

/** When the engine has put it on the screen, which is a moment later than the task after its frame. */
const FIRST_PICTURE = `new Promise((done) => {
  const tell = ({ name, startTime }) => name === 'first-contentful-paint' && done(performance.timeOrigin + startTime);
  new PerformanceObserver((list) => list.getEntries().forEach(tell)).observe({ type: 'paint', buffered: true });
})`;
