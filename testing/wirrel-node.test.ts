/*
 * Runs the hosting part of the program as a process of its own, and checks how it, the node and
 * the TURN server end, come back and keep their secrets. The tests share one relay and one folder,
 * but each start has its own profile. State arrives as JSON lines on the output of that process,
 * orders go to it as signals or as a line on its input, and `ps` shows what really runs.
 */
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, readdir, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import type { RelayHostState } from '../lib/desktop-bridge.ts';
import { buildWirrelNode } from './hosting.ts';
import { startRelay } from './relay.ts';
import { RELAY_NAME, type WirrelNodeOptions } from './wirrel-node-program.ts';

let folder: string;
let relay: Awaited<ReturnType<typeof startRelay>>;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'quendle-hosting-'));
  relay = await startRelay();
});
afterAll(async () => {
  await relay.close();
  await rm(folder, { recursive: true, force: true, maxRetries: 5 });
});

/** The part of the program that hosts a call relay, with a real node. */
async function startHosting(options: Partial<WirrelNodeOptions> = {}) {
  const profile = await mkdtemp(join(folder, 'profile-'));
  const program = buildWirrelNode(profile, options);
  // The name takes the place of the address here, and `runWirrelNode` puts the address back before
  // it dials.
  const control = relay.url.replace('127.0.0.1', RELAY_NAME);
  const args = ['scripts/run-ts.mjs', 'testing/hosting-process.ts', program, profile, control];
  const hosting = spawn(process.execPath, args, { stdio: ['pipe', 'pipe', 'inherit'] });
  onTestFinished(() => void hosting.kill());
  let state: RelayHostState | undefined;
  createInterface(hosting.stdout).on('line', (line) => {
    state = JSON.parse(line);
  });
  // An error code hides the status, so the same poll can wait for `running` or for
  // `ERR_RELAY_EXITED`. Before the first line it is undefined.
  const status = () => state && (state.error?.code ?? state.status);
  await expect.poll(status).toBe('running');
  return { profile, hosting, status, processes: () => processesOf(program) };
}

/** The node and its TURN server, with all that others see of them. */
function processesOf(program: string) {
  const all = execFileSync('ps', ['-eo', 'pid=,ppid=,args='], { encoding: 'utf8' }).trim().split('\n');
  const found = all.map((line) => {
    // `ps` pads its columns: `  812   790 node a.mjs` gives pid 812, parent 790 and the rest as
    // arguments.
    const [pid, parent, ...args] = line.trim().split(/ +/);
    return { pid: Number(pid), parent: Number(parent), args: args.join(' ') };
  });
  const node = found.find(({ args }) => args.includes(`${program} supervised`));
  // The TURN server is known by its parent alone. `setpriv` replaces itself with it, so no further
  // process stands between the two.
  const turn = found.find(({ parent }) => parent === node?.pid);
  // What was not found is left out, so a length of 2 proves that both run.
  return [node, turn].filter((each) => each !== undefined);
}

/**
 * Signal 0 is not delivered. It only asks whether the process exists, and `kill` throws when it
 * does not.
 */
const isRunning = (pid: number) => {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
};

test('a killed node comes back after ten seconds, and nothing outlives the program', async () => {
  const { hosting, status, processes } = await startHosting();
  const first = processes();
  expect(first).toHaveLength(2);
  // Only the node is killed. Its TURN server has to follow through the parent-death signal that
  // `startTurnServer` sets.
  process.kill(first[0]?.pid as number, 'SIGKILL');
  await expect.poll(status).toBe('ERR_RELAY_EXITED');
  await expect.poll(() => first.some(({ pid }) => isRunning(pid))).toBe(false);
  await expect.poll(status).toBe('running');

  const second = processes();
  expect(second).toHaveLength(2);
  // SIGKILL leaves the program no time to stop anything, so node and TURN server have to notice
  // its end themselves.
  hosting.kill('SIGKILL');
  await expect.poll(() => second.some(({ pid }) => isRunning(pid))).toBe(false);
});

test('a node that does not end is killed after six seconds, and nobody can read its secrets', async () => {
  const { profile, hosting, processes } = await startHosting({ goesOn: true });
  const running = processes();
  const sealed = await readFile(join(profile, 'call-relay', 'identity.bin'));
  // Flipping all bits of each byte gives back the JSON: 132 becomes 123, which is `{`.
  const { turnSecret, pairingSecret } = JSON.parse(Buffer.from(sealed.map((byte) => byte ^ 255)).toString());
  const files = await Promise.all(
    (await readdir(join(profile, 'call-relay'))).map((name) => readFile(join(profile, 'call-relay', name), 'latin1')),
  );
  // Puts together what lies on disk and what `ps` shows to other users. Reading as latin1 keeps
  // one character per byte, so a secret in plain text would be found in binary files too.
  const readable = [...files, ...running.map(({ args }) => args)].join('\n');
  for (const secret of [turnSecret, pairingSecret]) expect(readable).not.toContain(secret);

  const askedAt = performance.now();
  hosting.stdin.write('stop\n');
  await once(hosting, 'exit');
  // The bound lies 100 ms below the six seconds, so small differences in timing do not fail the
  // test.
  expect(performance.now() - askedAt).toBeGreaterThan(5900);
  await expect.poll(() => running.some(({ pid }) => isRunning(pid))).toBe(false);
});
