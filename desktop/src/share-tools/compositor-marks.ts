/*
 * Serves the current marks over HTTP on the loopback address and turns what the companion posts
 * into commands for the caller. A start opens a server and then writes its address and token to a
 * file; the companion reads `/state` for the session, which its posts must repeat. Starts and
 * stops run in turn and share `current` and `revision`: the number is raised at once, so an
 * opening that is overtaken notices it after its next wait and closes itself. Rendering only
 * replaces the strokes that the next `/state` returns.
 */
import { randomBytes, timingSafeEqual } from 'node:crypto';
import { chmod, lstat, mkdir, readFile, rm } from 'node:fs/promises';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { isFiniteNumber, isRecord } from '../../../lib/check.ts';
import type { CompositorCommand } from '../../../lib/desktop-bridge.ts';
import { createTurns } from '../../../lib/flow/turns.ts';
import { writeAtomically } from '../atomic-file.ts';
import type { CompositorMarks } from './share-tools.ts';

type Kind = 'window' | 'screen';
type MarkPoint = { readonly x: number; readonly y: number };
type Stroke = { readonly points: readonly MarkPoint[]; readonly color: string; readonly alpha: number };
type Emit = (command: CompositorCommand) => void;

/** One share, as long as the companion may draw on it. */
type Presentation = {
  readonly token: string;
  /**
   * Handed out by `/state` and required in the body of each post, so a post meant for an earlier
   * share is refused.
   */
  readonly session: string;
  readonly emit: Emit;
  readonly server: Server;
  /**
   * Turns false as soon as a later start or a stop is called, before the server has closed.
   */
  isActive: boolean;
  isSeen: boolean;
  readonly waiting: Set<(isThere: boolean) => void>;
  kind: Kind;
  strokes: readonly Stroke[];
};

const FILE = 'annotations.json';
const HOST = '127.0.0.1';
const ANSWERS_WITHIN_MS = 5000;
const MOST_STROKES = 100;
const MOST_POINTS = 256;
/**
 * Counted in characters of the strokes' JSON, not in strokes.
 */
const LONGEST_RENDER = 240_000;
const LONGEST_BODY = 32_768;
const COLOUR = /^#[0-9a-f]{6}$/i;

export const companionFolder = ({ XDG_STATE_HOME }: Readonly<Record<string, string | undefined>>): string =>
  join(XDG_STATE_HOME || join(homedir(), '.local', 'state'), 'quendle');

const isKind = (value: unknown): value is Kind => value === 'window' || value === 'screen';
const isPart = (value: unknown): value is number => isFiniteNumber(value) && value >= 0 && value <= 1;

/**
 * A line needs two points at least. Places are fractions from 0 to 1, both included, and further
 * fields are tolerated here because `onlyPlaces` drops them.
 */
export const validPoints = (value: unknown): value is readonly MarkPoint[] =>
  Array.isArray(value) &&
  value.length >= 2 &&
  value.length <= MOST_POINTS &&
  value.every((point) => isRecord(point) && isPart(point.x) && isPart(point.y));

const onlyPlaces = (points: readonly MarkPoint[]) => points.map(({ x, y }) => ({ x, y }));

/**
 * Where no program may lay its windows over others, a companion in the person's desktop draws the marks. It finds a file
 * that only this person can read, with an address on this computer and a token that holds for one share.
 */
export function createCompositorMarks(folder: string): CompositorMarks {
  // Stays set after `retire` until `close` has run, so `isActive` has to be checked as well.
  let current: Presentation | null = null;
  /** Raised by each start and stop. A start with an older number gives up. */
  let revision = 0;
  const inTurn = createTurns();

  function retire(): Presentation | null {
    revision++;
    const before = current;
    if (before) before.isActive = false;
    return before;
  }

  // Runs only within a turn. Waiting callers are told false, and open connections are cut so that
  // a kept-alive one does not hold the server open. The file goes last, and only if it still bears
  // this share's token.
  async function close(presentation: Presentation): Promise<void> {
    if (current === presentation) current = null;
    presentation.isActive = false;
    for (const tell of presentation.waiting) tell(false);
    presentation.server.closeAllConnections();
    presentation.server.close();
    await removeCapability(join(folder, FILE), presentation.token);
  }

  async function open(kind: Kind, emit: Emit, own: number): Promise<boolean> {
    if (current) await close(current);
    // Closing the share before takes time, and a later start or stop may have come meanwhile.
    if (revision !== own) return false;
    const server = createServer({ requestTimeout: ANSWERS_WITHIN_MS, headersTimeout: ANSWERS_WITHIN_MS });
    const presentation: Presentation = {
      token: randomBytes(32).toString('hex'),
      session: randomBytes(24).toString('hex'),
      emit,
      server,
      isActive: true,
      isSeen: false,
      waiting: new Set(),
      kind,
      strokes: [],
    };
    // Set before listening, so that a stop during the opening finds this share and makes it
    // inactive.
    current = presentation;
    server.on('request', (request, response) => void answer(presentation, request, response));
    try {
      const port = await listen(server);
      // A start overtaken while it began to listen writes no file. One overtaken during the
      // writing is closed below, which removes the file again.
      if (revision === own) {
        const url = `http://${HOST}:${port}`;
        await writeCapability(folder, JSON.stringify({ url, token: presentation.token }));
      }
    } catch (error) {
      await close(presentation);
      throw error;
    }
    if (revision === own) return true;
    await close(presentation);
    return false;
  }

  return {
    async start(kind, emit) {
      if (!isKind(kind)) return false;
      // The old share refuses requests from here on, even while this start waits for its turn. An
      // invalid kind has returned before this and leaves the old share running.
      retire();
      // Read with no wait after `retire`, so it is the number that this very call has raised.
      const own = revision;
      return inTurn(() => open(kind, emit, own));
    },
    waitForCompanion(timeout) {
      const shown = current;
      // Answers at once when there is nothing to wait for: false without an active share, true
      // when its state has already been read.
      if (!shown?.isActive || shown.isSeen) return Promise.resolve(shown?.isActive === true);
      return new Promise((resolve) => {
        const tell = (isThere: boolean) => {
          clearTimeout(timer);
          shown.waiting.delete(tell);
          resolve(isThere);
        };
        // The last argument is passed to `tell`, so running out of time resolves to false.
        const timer = setTimeout(tell, timeout, false);
        shown.waiting.add(tell);
      });
    },
    render(strokes) {
      // False leaves the earlier strokes as they were. An empty list is valid and clears them.
      if (!current?.isActive || !Array.isArray(strokes) || strokes.length > MOST_STROKES) return false;
      if (!strokes.every(isStroke)) return false;
      current.strokes = latestOf(strokes);
      return true;
    },
    async stop() {
      const before = retire();
      await inTurn(async () => {
        // An overtaken opening, or a start that was ahead in the queue, may already have closed
        // this share.
        if (before && current === before) await close(before);
      });
    },
  };
}

const isStroke = (value: unknown): value is Stroke =>
  isRecord(value) &&
  validPoints(value.points) &&
  typeof value.color === 'string' &&
  COLOUR.test(value.color) &&
  isPart(value.alpha);

/** The latest strokes, as many as one answer may hold. */
function latestOf(strokes: readonly Stroke[]): readonly Stroke[] {
  // Copies just the known fields, so that nothing else the caller put into a stroke is served or
  // counted.
  const copied = strokes.map(({ points, color, alpha }) => ({ points: onlyPlaces(points), color, alpha }));
  const lengths = copied.map((stroke) => JSON.stringify(stroke).length + 1);
  // One more for each stroke, for its comma, and one at the start give the exact length of a
  // filled JSON array with its brackets.
  let length = lengths.reduce((sum, each) => sum + each, 1);
  let first = 0;
  // Drops from the front. With lengths of 100,000, 90,000 and 80,000 the sum is 270,001; without
  // the first it is 170,001, so the last two remain.
  for (; length > LONGEST_RENDER; first++) length -= lengths[first] as number;
  return copied.slice(first);
}

const listen = (server: Server): Promise<number> =>
  new Promise((resolve, reject) => {
    server.once('error', reject);
    // Port 0 lets the system choose a free one, which is known only once the server listens.
    server.listen(0, HOST, () => resolve((server.address() as AddressInfo).port));
  });

async function answer(shown: Presentation, request: IncomingMessage, response: ServerResponse): Promise<void> {
  response.setHeader('Cache-Control', 'no-store');
  const say = (status: number) => void response.writeHead(status).end();
  // a request with an origin comes from a website in the person's browser
  if (!shown.isActive || request.headers.origin !== undefined || !isCompanion(shown, request)) return say(403);
  // The address is compared whole, so `/state` with a query gets 404.
  if (request.method === 'GET' && request.url === '/state') {
    const { session, kind, strokes } = shown;
    response.writeHead(200, { 'Content-Type': 'application/json' }).end(JSON.stringify({ session, kind, strokes }));
    // The first read of the state is what counts as the companion being there.
    shown.isSeen = true;
    for (const tell of shown.waiting) tell(true);
    return;
  }
  const act = request.method === 'POST' ? POSTS[request.url ?? ''] : undefined;
  if (!act) return say(404);
  const text = await readBody(request);
  if (text === null) return say(413);
  let body: unknown;
  try {
    body = JSON.parse(text);
  } catch {
    return say(400);
  }
  // Checked again, because the share may have ended while the body was being read.
  if (!shown.isActive || !isRecord(body) || body.session !== shown.session) return say(409);
  say(act(shown, body) ? 204 : 400);
}

/** What the companion can post. False for invalid values. */
const POSTS: Readonly<Record<string, (shown: Presentation, body: Readonly<Record<string, unknown>>) => boolean>> = {
  '/stroke'({ emit }, { points }) {
    if (!validPoints(points)) return false;
    emit({ op: 'stroke', points: onlyPlaces(points) });
    return true;
  },
  '/action'({ emit }, { action }) {
    if (action !== 'clear' && action !== 'stop') return false;
    emit({ op: action });
    return true;
  },
  '/target'(shown, { kind }) {
    if (!isKind(kind)) return false;
    shown.kind = kind;
    return true;
  },
};

function isCompanion({ token }: Presentation, { headers }: IncomingMessage): boolean {
  const [given, expected] = [Buffer.from(headers.authorization ?? ''), Buffer.from(`Bearer ${token}`)];
  // `timingSafeEqual` throws for buffers of different lengths, so the lengths are compared first.
  return given.length === expected.length && timingSafeEqual(given, expected);
}

/** Reads the request's body. Null when it is too long. */
async function readBody(request: IncomingMessage): Promise<string | null> {
  const parts: Buffer[] = [];
  let length = 0;
  try {
    for await (const part of request) {
      length += part.length;
      // Counts bytes as they arrive, so a long body is given up before it has all been collected.
      if (length > LONGEST_BODY) return null;
      parts.push(part);
    }
  } catch {
    return ''; // the companion has hung up
  }
  return Buffer.concat(parts).toString();
}

async function writeCapability(folder: string, text: string): Promise<void> {
  await mkdir(folder, { recursive: true, mode: 0o700 });
  // `lstat` does not follow a link, so a link in place of the folder fails the directory check.
  // Where there is no `getuid`, as on Windows, the owner is not compared.
  const found = await lstat(folder);
  const isOwn = !process.getuid || found.uid === process.getuid();
  if (!found.isDirectory() || !isOwn) throw new Error('Unsafe companion directory');
  // `mkdir` leaves the mode of an existing folder alone, so it is set here.
  await chmod(folder, 0o700);
  await writeAtomically(join(folder, FILE), text);
}

/** Removes the file of this share. Another program of this person may have replaced it by its own. */
async function removeCapability(file: string, token: string): Promise<void> {
  let kept: unknown;
  try {
    kept = JSON.parse(await readFile(file, 'utf8'));
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    // A file that is gone needs no removal, and one that is not JSON is left where it is. Other
    // errors reach the caller of `close`.
    if (code === 'ENOENT' || error instanceof SyntaxError) return;
    throw error;
  }
  if (isRecord(kept) && kept.token === token) await rm(file, { force: true });
}
