/*
 * Runs the folder lock against real files and sockets, in a fresh temporary folder for each test.
 * Several starts can compete inside this one process, because every lock opens the lock file anew.
 * What the losing starts hand over lands in `received`, through the shared callback `second`.
 * Where the holder has to die, `otherHolder` puts it into a process of its own.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, readdir, rm, stat, writeFile } from 'node:fs/promises';
import { createConnection, type Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { createInstanceLock, type InstanceLock } from './instance-lock.ts';
import { meetingPlace } from './meeting-place.ts';

let root: string;
let folder: string;
let locks: InstanceLock[];
let received: (readonly string[])[];
const link = 'quendle://join#secret';
const second = (args: readonly string[]) => void received.push(args);
const starter = () => {
  const lock = createInstanceLock(folder);
  locks.push(lock);
  return lock;
};

beforeEach(async () => {
  // `root` stays what the cleanup removes, while a test may point `folder` deeper; `starter` reads
  // `folder` when it is called.
  root = folder = await mkdtemp(join(tmpdir(), 'quendle-'));
  locks = [];
  received = [];
});
afterEach(async () => {
  // Release does nothing for a lock that lost or was already let go, so all can pass through here.
  for (const lock of locks) await lock.release();
  await rm(root, { recursive: true, maxRetries: 5 });
});

/** A process that holds the lock and does `script` with its socket, until it is killed or ends. */
async function otherHolder(script: string) {
  await writeFile(join(folder, 'holder.cjs'), script);
  // With `--no-fork`, flock turns into the node process itself, so a kill hits the holder and not
  // a wrapper around it.
  const args = ['--no-fork', 'instance.lock', process.execPath, 'holder.cjs'];
  const holder = spawn('flock', args, { cwd: folder, stdio: ['ignore', 'pipe', 'inherit'] });
  // The scripts print only once they listen, so from here on both the lock and the socket exist.
  await once(holder.stdout, 'data');
  return holder;
}

test('of many starts at the same moment one holds the folder and gets the arguments of all others', async () => {
  const names = ['a', 'b', 'c', 'd', 'e', 'f'];
  const results = await Promise.all(names.map((name) => starter().lock([name, link], second)));
  expect(results.filter(Boolean)).toHaveLength(1);
  // Filtering keeps the alphabetical order of `names`, so the result compares directly with the
  // sorted names received.
  const others = names.filter((_, place) => !results[place]);
  expect(received.map(([name]) => name).sort()).toEqual(others);
  expect(received.every(([, given]) => given === link)).toBe(true);
});

test('the next start holds the folder once the first let go, which leaves nothing behind', async () => {
  // The 56 characters three times make 168, beyond the 100 or so bytes a socket's path may have.
  // The folder does not exist yet: `lock` has to create it.
  folder = join(folder, 'a folder whose path is far longer than that of a socket '.repeat(3));
  const first = starter();
  expect(await first.lock([], second)).toBe(true);
  expect((await stat(join(folder, 'instance.socket'))).mode & 0o777).toBe(0o600);
  expect(await starter().lock([link], second)).toBe(false);
  expect(received).toEqual([[link]]);
  await first.release();
  expect(await readdir(folder)).toEqual(['instance.lock']);
  expect(await starter().lock([], second)).toBe(true);
});

test('where sockets have no short paths, the folder tells the address', async () => {
  // Both need the same kind of meeting place, or the second would not find the first.
  const [first, other] = [0, 1].map(() => createInstanceLock(folder, meetingPlace(folder, 'darwin')));
  if (first) locks.push(first);
  expect(await first?.lock([], second)).toBe(true);
  expect(await other?.lock([link], second)).toBe(false);
  expect(received).toEqual([[link]]);
  expect((await stat(join(folder, 'instance.address'))).mode & 0o777).toBe(0o600);
  await first?.release();
  expect(await readdir(folder)).toEqual(['instance.lock']);
});

test('a start takes the folder over from a process that was killed', async () => {
  const holder = await otherHolder(
    `require('node:net').createServer().listen('instance.socket', () => console.log(1))`,
  );
  holder.kill('SIGKILL');
  await once(holder, 'exit');
  // A killed process cannot clean up, so its dead socket is still in the way of the next two
  // starts.
  expect(await readdir(folder)).toContain('instance.socket');
  const results = await Promise.all([starter().lock(['a'], second), starter().lock(['b'], second)]);
  expect(results.sort()).toEqual([false, true]);
  expect(received).toHaveLength(1);
});

test('a start takes the folder over when the running program dies before it took the arguments', async () => {
  // The holder exits on the first bytes without answering. The start must count that as not handed
  // over, try again and find the lock free.
  await otherHolder(`
    const server = require('node:net').createServer((peer) => peer.once('data', () => process.exit()));
    server.listen('instance.socket', () => console.log(1));
  `);
  expect(await starter().lock([link], second)).toBe(true);
});

test('silent, foreign and endless peers neither get through nor hold up others', async () => {
  await starter().lock([], second);
  const peers: Socket[] = [];
  const connect = () => {
    // The holder cuts some of these connections, and an error without a listener would fail the
    // run.
    const peer = createConnection(join(folder, 'instance.socket')).on('error', () => {});
    peers.push(peer);
    return peer;
  };
  connect();
  // Three ways to be refused: an object instead of an array, an array with a number in it, and a
  // message without its closing line feed.
  connect().end('{"0":"a"}\n');
  connect().end('["a",1]\n');
  connect().end('["cut short"');
  const endless = connect();
  // A million bytes without a line feed pass the limit of 256 * 1024 = 262,144, so the holder
  // hangs up instead of collecting on.
  endless.write('["'.padEnd(1_000_000, 'a'));
  await expect.poll(() => endless.destroyed).toBe(true);
  expect(await starter().lock([link], second)).toBe(false);
  expect(received).toEqual([[link]]);
  for (const peer of peers) peer.destroy();
});
