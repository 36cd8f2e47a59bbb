/*
 * Runs scripts/start.mjs as a real child process with a small script in the program's place, and
 * checks which arguments and services reach that script, how long the shared servers stay and what
 * is said when a start fails. prepare gives a test its own folder and a start function whose first
 * output and exit code can be awaited. The tests read the presence of the services-process file in
 * that folder as the sign that the servers still run.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { finalizeEvent, generateSecretKey } from 'nostr-tools/pure';
import { expect, onTestFinished, test } from 'vitest';
import { WebSocket } from 'ws';
import { publicKeyHash } from './tls.ts';

/** Stands in for the program: says what it was told, and runs until it is ended. */
const PROGRAM = `
  const { readFileSync } = require('node:fs');
  const file = process.env.QUENDLE_DESKTOP_SERVICES;
  const services = file ? JSON.parse(readFileSync(file, 'utf8')) : null;
  console.log(JSON.stringify({ args: process.argv.slice(2), services }));
  process.on('SIGTERM', () => process.exit(7));
  setInterval(() => {}, 1000);
`;

type Told = {
  args: string[];
  services: { relays: [string]; fileServers: [string]; certificate: string } | null;
};

function prepare(env: NodeJS.ProcessEnv = { DISPLAY: ':0' }) {
  const folder = mkdtempSync(join(tmpdir(), 'quendle-start-'));
  const program = join(folder, 'program.cjs');
  writeFileSync(program, PROGRAM);
  const local = join(folder, 'local');
  // The display variables of the surrounding session are taken out, so only env decides:
  // prepare({}) starts without a display even on a desktop.
  const { DISPLAY: _, WAYLAND_DISPLAY: __, QUENDLE_DESKTOP_SERVICES: ___, ...inherited } = process.env;
  const started: ChildProcess[] = [];
  const start = (...args: string[]) => {
    const child = spawn(process.execPath, [resolve('scripts/start.mjs'), ...args], {
      env: { ...inherited, ...env, QUENDLE_START_PROGRAM: program, QUENDLE_START_FOLDER: local },
    });
    started.push(child);
    // The first chunk of output is taken as the whole JSON line. When a start fails before the
    // program speaks, this stays pending, so such tests await stderr and the exit code.
    const told = once(child.stdout, 'data').then(([text]): Told => JSON.parse(String(text)));
    return { child, told, ended: once(child, 'exit').then(([code]) => code) };
  };
  const servicesLeft = () => !existsSync(join(local, 'services-process'));
  // The order matters: the servers leave only after the last program has ended, and the folder can
  // go only when they no longer use it.
  onTestFinished(async () => {
    for (const child of started) child.kill();
    await expect.poll(servicesLeft).toBe(true);
    rmSync(folder, { recursive: true, maxRetries: 5 });
  });
  return { start, local, servicesLeft };
}

/** Sends one message to a relay and gives its first answer. */
async function say(url: string, ca: string, message: unknown[]) {
  // The certificate is self-signed, so the socket has to be given it as its authority.
  const socket = new WebSocket(url, { ca });
  await once(socket, 'open');
  socket.send(JSON.stringify(message));
  const [answer] = await once(socket, 'message');
  socket.terminate();
  return JSON.parse(String(answer));
}

test('programs share one relay and file server, which leave after the last one and keep what they hold', async () => {
  const { start, local, servicesLeft } = prepare();
  const [ann, bob] = [start('--user-data-dir=/ann'), start('--user-data-dir=/bob')];
  const [toldAnn, toldBob] = await Promise.all([ann.told, bob.told]);
  expect([toldAnn.args, toldBob.args]).toEqual([['--user-data-dir=/ann'], ['--user-data-dir=/bob']]);
  expect(toldBob.services).toEqual(toldAnn.services);

  const cert = readFileSync(join(local, 'certificate/certificate.pem'), 'utf8');
  expect(toldAnn.services?.certificate).toBe(publicKeyHash(cert));
  const relay = toldAnn.services?.relays[0] ?? '';
  const note = finalizeEvent({ kind: 1, created_at: 1, tags: [], content: '' }, generateSecretKey());
  expect(await say(relay, cert, ['EVENT', note])).toEqual(['OK', note.id, true, '']);

  // SIGKILL cannot be caught, so this program has no chance to sign off. The servers must stay all
  // the same, as the other one still runs; the pause gives a wrong departure time to show.
  ann.child.kill('SIGKILL');
  await new Promise((done) => setTimeout(done, 1500));
  expect(servicesLeft()).toBe(false);
  bob.child.kill();
  // 7 is what the script's SIGTERM handler exits with, so the signal reached it and its code came
  // back through the start script.
  expect(await bob.ended).toBe(7);
  await expect.poll(servicesLeft).toBe(true);

  // Equal services mean the same ports and the same certificate key after a full stop, so
  // addresses given out earlier stay valid.
  expect((await start().told).services).toEqual(toldAnn.services);
  // Polling bridges the time until the relay listens. The empty filter matches any event, so a
  // relay that had lost the note would answer with the end of stored events instead.
  const kept = expect.poll(() => say(relay, cert, ['REQ', 'a', {}])); // the program does not wait for them any more
  await kept.toMatchObject(['EVENT', 'a', { id: note.id }]);
});

test('a program whose relay finds its port taken says so and ends', async () => {
  const { start, servicesLeft } = prepare();
  const first = start();
  const { services } = await first.told;
  first.child.kill();
  await expect.poll(servicesLeft).toBe(true);

  // A first run settles the port in this folder; it is then occupied while the servers are down,
  // so the next start runs into it.
  const port = Number(new URL(services?.relays[0] ?? '').port);
  const other = createServer().listen(port, '127.0.0.1');
  await once(other, 'listening');
  onTestFinished(() => void other.close());
  const { child, ended } = start();
  const [sentence] = await once(child.stderr, 'data');
  expect(String(sentence)).toMatch(new RegExp(`another program holds port ${port} .*\\.\n$`));
  expect(await ended).toBe(1);
});

test('--online starts the program without local servers, and only the program sees its arguments', async () => {
  const { start, servicesLeft } = prepare();
  const { child, told } = start('--online', 'quendle://join#secret');
  expect(await told).toEqual({ args: ['quendle://join#secret'], services: null });
  expect(servicesLeft()).toBe(true);
  // The child was spawned with the link among its arguments, so by now its visible command line
  // must have been replaced. On Linux other processes can read it under /proc.
  if (process.platform === 'linux') expect(readFileSync(`/proc/${child.pid}/cmdline`, 'utf8')).not.toContain('secret');
});

test.runIf(process.platform === 'linux')('without a display the program says so and ends', async () => {
  const { start } = prepare({});
  const { child, ended } = start();
  const [sentence] = await once(child.stderr, 'data');
  expect(String(sentence)).toMatch(/no display.*\.\n$/);
  expect(await ended).toBe(1);
});
