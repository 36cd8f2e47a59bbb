/*
 * Drives `startRelayRun` with a fake child process and a fake clock, so that timeouts of minutes
 * pass at once. The tests write the node's JSON lines to its output and emit its exit, then read
 * the states that were reported and the order in which the child was asked to end. The last test
 * uses no fake child, to see a real failure to spawn.
 */
import { EventEmitter } from 'node:events';
import { PassThrough } from 'node:stream';
import { expect, test } from 'vitest';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import type { RelayRunState } from './run-state.ts';
import { type RelayRunOptions, startRelayRun, supervisedArgs } from './supervisor.ts';

const OPTIONS: RelayRunOptions = {
  turnSecret: 'a'.repeat(64),
  pairingPublicKey: 'b'.repeat(64),
  stateFile: '/profile/node-state.json',
  controlRelays: ['wss://one.example/', 'wss://two.example/'],
  bind: '192.168.1.20',
  listenPort: 23_456,
};
const READY = {
  event: 'ready',
  endpoint: 'wirrel://node',
  pairing: 'p'.repeat(43),
  urls: ['turn:203.0.113.9:23456?transport=udp'],
  relayPortMap: [],
};

/**
 * Starts a run at once and returns the handles to steer it. The child never exits by itself, even
 * when killed; a test has to call `exit`.
 */
function createRun() {
  const clock = createFakeClock();
  const states: RelayRunState[] = [];
  const asked: string[] = [];
  const child = Object.assign(new EventEmitter(), {
    stdin: new PassThrough(),
    stdout: new PassThrough(),
    // `push` returns the new length, so this notes the signal and also answers true, as a
    // successful `kill` does.
    kill: (signal?: string | number) => asked.push(String(signal)) > 0,
  });
  // Closing the input is how the node is asked to end; it is noted in the same list as the
  // signals, which shows their order.
  child.stdin.on('finish', () => asked.push('end'));
  let spawned: unknown[] = [];
  const run = startRelayRun({
    executable: '/wirrel-node',
    options: OPTIONS,
    clock,
    changed: (state) => states.push(state),
    spawn(...args) {
      spawned = args;
      return child;
    },
  });
  const say = async (...lines: object[]) => {
    for (const line of lines) child.stdout.write(`${JSON.stringify({ v: 1, ...line })}\n`);
    // Passing no time still lets the lines that were written reach the run before the test looks.
    await clock.pass(0);
  };
  const exit = async (code: number | null) => {
    // Node emits `exit` before `close`, and the fake keeps that order.
    child.emit('exit', code);
    child.emit('close', code);
    await clock.pass(0);
  };
  return { run, clock, child, spawned, asked, say, exit, last: () => states.at(-1) };
}

test('the command line names everything but the secret, which alone is in the environment', () => {
  const { spawned } = createRun();
  const [file, args, { env }] = spawned as [string, string[], { env: object }];
  expect([file, ...args].join(' ')).toBe(
    `/wirrel-node supervised --exit-on-stdin-close --map-ports --pairing-key ${'b'.repeat(64)} ` +
      '--state-file /profile/node-state.json --control-relay wss://one.example/ --control-relay wss://two.example/ ' +
      '--bind 192.168.1.20 --listen-port 23456 ' +
      '--max-allocations 8 --max-per-user 2 --max-tcp-connections 16 --bytes-per-second 125000',
  );
  // The whole environment is compared, so the node inherits nothing else from this process.
  expect(env).toEqual({ WIRREL_TURN_SECRET: OPTIONS.turnSecret });
  expect(supervisedArgs({ ...OPTIONS, gateway: '10.2.0.1' }).slice(3, 5)).toEqual(['--gateway', '10.2.0.1']);
});

test.each<[string, Partial<RelayRunOptions>]>([
  ['no control relay', { controlRelays: [] }],
  ['a loopback address', { bind: '127.0.0.1' }],
  ['a relative path', { stateFile: 'node-state.json' }],
  ['a port of the system', { listenPort: 443 }],
])('%s starts nothing', (_name, change) => {
  // Each case changes one value of valid options, so the throw is due to that value.
  expect(() => supervisedArgs({ ...OPTIONS, ...change })).toThrow('Invalid call relay settings.');
});

test('the lines that the node writes become its state', async () => {
  const { say, last } = createRun();
  // Restored ports alone do not make a `mapping`; it appears only once a `mapped` line has come.
  await say({ event: 'portmap', state: 'restored', restored: 3 }, { event: 'control', relays: 2 });
  expect(last()).toEqual({ status: 'starting', local: { host: '192.168.1.20', port: 23_456 }, control: { relays: 2 } });
  const mapped = { method: 'pcp', allocationPorts: 10, requested: 10, permanent: true };
  await say(
    READY,
    { event: 'portmap', state: 'mapped', ...mapped },
    { event: 'portmap', state: 'restored', restored: 2 },
    { event: 'portmap', state: 'changed', reason: 'port', ...mapped },
    { ...READY, endpoint: 'wirrel://another' },
  );
  // The second `ready` line does not replace the first endpoint, and the `changed` line keeps the
  // restored count of 2.
  expect(last()).toMatchObject({
    status: 'running',
    endpoint: 'wirrel://node',
    control: { relays: 2 },
    mapping: { ...mapped, restored: 2 },
  });
});

// The outcome depends on the exit code and on what came before. Code 3 means a network that cannot
// host, with the reason of the last `lost` line or else `failed`; other exits are failures, told
// apart by whether `ready` was seen.
test.each<[string, readonly object[], number | null, object]>([
  ['before it was ready', [], 1, { status: 'failed', error: { code: 'ERR_START_FAILED' } }],
  ['later', [READY], null, { status: 'failed', error: { code: 'ERR_RELAY_EXITED' } }],
  ['on a network that it cannot use', [READY], 3, { status: 'cannot-host', reason: 'failed' }],
  [
    'on one that it lost',
    [READY, { event: 'portmap', state: 'lost', reason: 'expired' }],
    3,
    { status: 'cannot-host', reason: 'expired' },
  ],
])('a node that exits %s says why', async (_name, lines, code, state) => {
  const { say, exit, last } = createRun();
  await say(...lines);
  await exit(code);
  expect(last()).toMatchObject(state);
});

test('a node that is never ready is ended, first asked and then killed', async () => {
  const { clock, asked, last, run, exit } = createRun();
  // One millisecond short of the 120 seconds that a node has to become ready.
  await clock.pass(119_999);
  expect(last()?.status).toBe('starting');
  await clock.pass(1);
  expect([last()?.error?.code, asked]).toEqual(['ERR_START_TIMEOUT', ['end']]);
  await clock.pass(6000);
  // The input was closed at the timeout; the node ignored that, so within 6 more seconds it is
  // killed.
  expect(asked).toEqual(['end', 'SIGKILL']);
  const stopping = run.stop();
  // The rejection comes while the clock passes, before `expect` listens for it; without this
  // handler it would count as unhandled.
  stopping.catch(() => {});
  await clock.pass(2000);
  await expect(stopping).rejects.toThrow('The call relay has not exited.');
  await exit(null);
  // Once the node has exited, `stop` succeeds, and the timeout stays the reported error instead of
  // the exit.
  await run.stop();
  expect(last()?.error?.code).toBe('ERR_START_TIMEOUT');
});

test('a program that cannot be started at all fails', async () => {
  const states: RelayRunState[] = [];
  const clock = createFakeClock();
  const changed = (state: RelayRunState) => void states.push(state);
  // Without `spawn` the run starts the path for real, and it does not exist. `exit` must settle
  // even though no process ever ran, or this test would hang.
  const run = startRelayRun({ executable: '/nowhere/wirrel-node', options: OPTIONS, clock, changed });
  await run.exit;
  expect(states.at(-1)?.error?.code).toBe('ERR_START_FAILED');
});
