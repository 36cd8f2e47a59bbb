/*
 * Tests the relay host as a person meets it, with a pretend computer around it and no process,
 * network or disk. createComputer holds conditions that a test can change midway, such as the
 * address, the keyring or a full disk, and the host reads them through its callbacks. Each node
 * that the host starts is collected, and the test decides when it becomes ready, fails or exits.
 * Time moves only through the fake clock, and passing 0 just lets pending work settle. Most tests
 * then compare the short text from `says` and the number of nodes started.
 */
import { expect, test } from 'vitest';
import { expectWarning } from '../../../testing/expect-warning.ts';
import { createFakeClock, settleQuickly } from '../../../testing/fake-clock.ts';
import { createDailyUse, DAILY_LIMIT_BYTES } from './daily-use.ts';
import type { RelayIdentity } from './identity.ts';
import type { NetworkKind } from './network-kind.ts';
import { RelayError, type RelayErrorCode } from './relay-error.ts';
import { createRelayHost } from './relay-host.ts';
import { DEFAULT_SETTINGS, type RelayHostSettings } from './settings.ts';
import type { RelayRun, RelayRunNeeds } from './supervisor.ts';

const ANN = 'a'.repeat(64);
const KEYS: RelayIdentity = {
  v: 1,
  turnSecret: 'b'.repeat(64),
  pairingSecret: 'c'.repeat(64),
  pairingPublicKey: 'd'.repeat(64),
  participant: ANN,
  controlRelays: ['wss://relay.example/'],
  listenPort: 20_000,
};
const SECOND = 1000;
const HOUR = 3600 * SECOND;

/** The node program, as far as the host knows it. */
function createNode({ options, clock, changed }: RelayRunNeeds) {
  // Replaced at once, since a promise runs its function while it is being made. The node keeps the
  // resolver to end itself later.
  let end = () => {};
  const exit = new Promise<void>((resolve) => {
    end = resolve;
  });
  const node = {
    options,
    /** The node ends at once when it is asked to. */
    isObedient: true,
    exits: () => end(),
    // Can be called again on a running node to report more traffic. The number is the total of
    // this run, not what was added since the last report.
    isReady(bytesRelayed = 0) {
      changed({
        status: 'running',
        local: { host: options.bind, port: options.listenPort },
        endpoint: 'wirrel://node',
        pairing: 'p'.repeat(43),
        counts: { allocations: 0, bytesRelayed, lastAllocation: null },
      });
    },
    // Reports the failure while the exit stays open, like a process that has gone wrong but still
    // lives. `crashes` does both.
    fails(code: RelayErrorCode) {
      changed({ status: 'failed', error: { code, message: new RelayError(code).message } });
    },
    crashes() {
      node.fails('ERR_RELAY_EXITED');
      end();
    },
  };
  const run: RelayRun = {
    exit,
    stop() {
      if (node.isObedient) end();
      // A node that does not obey makes the stop reject after eight seconds, unless it exits
      // before that. The race also listens to the loser, so a rejection that comes after the exit
      // does no harm.
      const tooLate = new Promise<never>((_resolve, reject) => {
        clock.later(() => reject(new RelayError('ERR_STOP_TIMEOUT')), 8 * SECOND);
      });
      return Promise.race([exit, tooLate]);
    },
  };
  return { node, run };
}

function createComputer(saved: Partial<RelayHostSettings> = {}) {
  // Noon in local time, which puts midnight exactly twelve hours away for the tests of the daily
  // limit.
  const clock = createFakeClock(new Date(2026, 0, 1, 12).getTime(), settleQuickly);
  const nodes: ReturnType<typeof createNode>['node'][] = [];
  const computer = {
    clock,
    nodes,
    address: '192.168.1.20' as string | null,
    network: { kind: 'direct' } as NetworkKind,
    /** The keyring asks the person before it opens. */
    keyring: Promise.resolve(),
    /** The gateway takes its time to say whether it forwards ports. */
    gateway: Promise.resolve(),
    keys: KEYS as RelayIdentity | null,
    isDiskFull: false,
    saved: { ...DEFAULT_SETTINGS, ...saved },
  };
  const settings = {
    load: async () => computer.saved,
    async save(next: RelayHostSettings) {
      if (computer.isDiskFull) throw new Error('No space left');
      computer.saved = next;
    },
  };
  const host = createRelayHost({
    identity: {
      stateFile: '/profile/node-state.json',
      async load() {
        // Waits for the keyring before it looks at the keys, so a test can hold a start at this
        // point and change the computer meanwhile.
        await computer.keyring;
        if (!computer.keys) throw new RelayError('ERR_IDENTITY');
        return computer.keys;
      },
      create: async () => KEYS,
      async remove() {
        // Readable keys take the place of the broken ones, so a later load succeeds.
        computer.keys = KEYS;
      },
    },
    use: createDailyUse({ settings, clock }),
    program: { find: async () => '/wirrel-node' },
    async localAddress() {
      if (!computer.address) throw new RelayError('ERR_NO_NETWORK');
      return computer.address;
    },
    async classify() {
      await computer.gateway;
      return computer.network;
    },
    startRun(needs) {
      const { node, run } = createNode(needs);
      nodes.push(node);
      return run;
    },
    clock,
    changed() {},
  });
  // The account is the one the keys belong to, so a start is not refused unless a test sets
  // another context.
  host.setContext({ participant: ANN, relays: KEYS.controlRelays, handPaired: false });
  const says = () => {
    const { status, error, reason } = host.state();
    // Gives `off`, `failed ERR_HELPER` or `cannot-host vpn`: an error's code goes before a reason,
    // and what is undefined is left out.
    return [status, error?.code ?? reason].filter(Boolean).join(' ');
  };
  /** The node that was started last. */
  const node = () => {
    const last = nodes.at(-1);
    if (!last) throw new Error('None was started');
    return last;
  };
  const turnOn = () => {
    host.start({ person: true });
    // No time passes, but the host gets to work through the promises of its start up to the first
    // one that a test holds back.
    return clock.pass(0);
  };
  const runs = async () => {
    await turnOn();
    node().isReady();
    await clock.pass(0);
  };
  // Adds to the same object that the callbacks read. A copy would look alike, but setting its
  // address or keyring would not reach the host.
  return Object.assign(computer, { host, says, node, turnOn, runs });
}

test('a relay that the person turned on runs, and only then the page may use it', async () => {
  const { host, says, turnOn, node, clock } = createComputer();
  await turnOn();
  expect([says(), host.pairing()]).toEqual(['starting', undefined]);
  expect(node().options).toMatchObject({ bind: '192.168.1.20', listenPort: 20_000, controlRelays: KEYS.controlRelays });

  node().isReady();
  await clock.pass(0);
  expect(host.pairing()).toEqual({
    v: 1,
    endpoint: 'wirrel://node',
    id: 'p'.repeat(43),
    secretKey: KEYS.pairingSecret,
    participant: ANN,
    local: { host: '192.168.1.20', port: 20_000 },
  });
  // The state is what pages are shown, so neither secret nor the node's endpoint may be in it.
  // They leave the host through the pairing, which exists while the relay runs.
  expect(JSON.stringify(host.state())).not.toMatch(/b{64}|c{64}|wirrel:/);
  expect(await host.stop()).toBe(true);
  expect([says(), host.state().wanted, host.pairing()]).toEqual(['off', false, undefined]);
});

// No row has relays, yet the trouble with the account is what gets reported. The wish to run is
// kept in all three.
test.each([
  ['ERR_NO_ACCOUNT', { relays: [] }],
  ['ERR_HAND_PAIRED', { participant: ANN, relays: [], handPaired: true }],
  ['ERR_OTHER_ACCOUNT', { participant: 'd'.repeat(64), relays: [] }],
])('%s keeps the relay off, and it stays wanted', async (code, context) => {
  const { host, says, turnOn } = createComputer();
  host.setContext(context);
  await turnOn();
  expect([says(), host.state().wanted]).toEqual([`failed ${code}`, true]);
});

test('after the daily limit the relay comes back at midnight, unless the person stops it', async () => {
  const busy = createComputer({ day: '2026-01-01', dayBytes: DAILY_LIMIT_BYTES - 10 });
  await busy.runs();
  // Ten bytes are left. A total of 9 leaves the relay running one byte short, and 10 reaches the
  // limit exactly; if the reports were added up, 19 would have gone over it.
  busy.node().isReady(9);
  await busy.clock.pass(0);
  expect([busy.says(), busy.host.state().today]).toEqual(['running', DAILY_LIMIT_BYTES - 1]);
  busy.node().isReady(10);
  await busy.clock.pass(0);
  expect([busy.says(), busy.saved.dayBytes]).toEqual(['failed ERR_DAILY_LIMIT', DAILY_LIMIT_BYTES]);
  // Twelve hours from noon is midnight to the second, and the relay is not back yet. One second
  // later it is, with the day's count at 0.
  await busy.clock.pass(12 * HOUR);
  expect(busy.nodes).toHaveLength(1);
  await busy.clock.pass(1 * SECOND);
  expect([busy.nodes.length, busy.host.state().today]).toEqual([2, 0]);

  const stopped = createComputer({ day: '2026-01-01', dayBytes: DAILY_LIMIT_BYTES });
  await stopped.turnOn();
  expect(stopped.says()).toBe('failed ERR_DAILY_LIMIT');
  await stopped.host.stop();
  expect(stopped.says()).toBe('off');
  // An hour past midnight nothing has started, because Stop withdrew the wish. The new day still
  // counts: turning it on now works, where it failed before.
  await stopped.clock.pass(13 * HOUR);
  expect(stopped.nodes).toHaveLength(0);
  await stopped.turnOn();
  expect(stopped.says()).toBe('starting');
});

test('a limit that is reached while the person presses Stop does not take the button to turn it on', async () => {
  const { host, says, runs, node, clock } = createComputer({ day: '2026-01-01', dayBytes: DAILY_LIMIT_BYTES - 10 });
  await runs();
  // The node hangs on, so the stop that the limit causes is still open when the person presses
  // Stop. When it exits, the person's choice must win and leave `off`, not a failure of the limit.
  node().isObedient = false;
  node().isReady(10);
  await clock.pass(0);
  void host.stop();
  node().exits();
  await clock.pass(0);
  expect(says()).toBe('off');
});

test('a relay that is turned on, stopped and turned on again while the keyring asks runs once', async () => {
  const computer = createComputer();
  let answer = () => {};
  computer.keyring = new Promise((resolve) => {
    answer = resolve;
  });
  const { host, clock, nodes, says } = computer;
  await computer.turnOn();
  await host.stop();
  expect(says()).toBe('off');
  await computer.turnOn();
  // Both starts were waiting for the same keyring, and this lets them go on together. The first
  // was stopped meanwhile and must give up, or there would be two nodes.
  answer();
  await clock.pass(0);
  expect([nodes.length, says(), host.state().wanted]).toEqual([1, 'starting', true]);
});

test('a computer that falls asleep while the relay starts has it running after it wakes', async () => {
  const computer = createComputer();
  let answer = () => {};
  computer.keyring = new Promise((resolve) => {
    answer = resolve;
  });
  const { host, clock, nodes } = computer;
  await computer.turnOn();
  await host.stop({ block: true });
  // Turning it on while blocked starts nothing but keeps the wish, which the resume below then
  // carries out.
  await computer.turnOn();
  expect(host.state()).toMatchObject({ status: 'off', wanted: true, blocked: true });
  computer.address = null;
  await host.resume({ restart: true });
  await clock.pass(30 * SECOND);
  answer();
  expect(nodes).toHaveLength(0);
  computer.address = '192.168.1.20';
  // The start made before the sleep and the one after waking both had their chance by now, and
  // still one node came of them.
  await clock.pass(5 * SECOND);
  expect(nodes).toHaveLength(1);
});

test('without a network the relay says so two minutes after waking, and starts when one comes', async () => {
  const computer = createComputer();
  const { host, clock, nodes, says } = computer;
  await computer.runs();
  await host.stop({ block: true });
  computer.address = null;
  await host.resume({ restart: true });
  // At 119 seconds the missing network is still put up with and the relay just shows `off`; at 125
  // it is called a failure. That does not end the wish: a network that comes later starts the
  // second node.
  await clock.pass(119 * SECOND);
  expect(says()).toBe('off');
  await clock.pass(6 * SECOND);
  expect(says()).toBe('failed ERR_NO_NETWORK');
  computer.address = '192.168.1.20';
  await clock.pass(15 * SECOND);
  expect(nodes).toHaveLength(2);
});

test('the relay follows its computer to another network, also while it starts', async () => {
  const computer = createComputer();
  const { clock, nodes, says } = computer;
  // Changes the address, gives the host fifteen seconds to notice, and returns the address of each
  // node started so far.
  const move = async (address: string | null) => {
    computer.address = address;
    await clock.pass(15 * SECOND);
    return nodes.map(({ options }) => options.bind);
  };
  await computer.turnOn(); // the node is still setting up the router
  expect(await move('10.0.0.7')).toEqual(['192.168.1.20', '10.0.0.7']);
  computer.node().isReady();
  // Losing the network stops the relay without starting anything, so there are still two nodes.
  // Coming back to the same address needs a third, because the second has ended.
  expect(await move(null)).toHaveLength(2);
  expect(says()).toBe('off');
  expect(await move('10.0.0.7')).toHaveLength(3);
});

test('a network that changes while a gateway is asked is followed afterwards', async () => {
  const computer = createComputer();
  const { clock, nodes } = computer;
  let answer = () => {};
  computer.gateway = new Promise((resolve) => {
    answer = resolve;
  });
  await computer.turnOn();
  computer.address = '10.0.0.7';
  await clock.pass(15 * SECOND);
  answer();
  await clock.pass(15 * SECOND);
  // The first node still gets the old address, which was read before the gateway was asked. The
  // next look at the network finds the change and replaces the node.
  expect(nodes.map(({ options }) => options.bind)).toEqual(['192.168.1.20', '10.0.0.7']);
});

test('a network that goes while the keyring asks is missed until it is back', async () => {
  const computer = createComputer();
  const { clock, nodes, says } = computer;
  await computer.runs();
  await computer.host.stop();
  let answer = () => {};
  computer.keyring = new Promise((resolve) => {
    answer = resolve;
  });
  await computer.turnOn();
  computer.address = null;
  await clock.pass(15 * SECOND);
  // The keys arrive when there is no address any more, so this start fails. The host must go on
  // watching, or the network's return below would go unnoticed.
  answer();
  await clock.pass(0);
  expect(says()).toBe('failed ERR_NO_NETWORK');
  computer.address = '192.168.1.20';
  await clock.pass(15 * SECOND);
  expect(nodes).toHaveLength(2);
});

test('no second node starts beside one that has failed and not yet ended, and quitting waits for it', async () => {
  const { host, clock, nodes, says, turnOn, node } = createComputer();
  await turnOn();
  node().isObedient = false;
  node().fails('ERR_START_TIMEOUT');
  await turnOn();
  // The failed node still holds its port and the second start has to wait for its exit, so the
  // relay says `starting` with one node.
  expect([nodes.length, says()]).toEqual([1, 'starting']);
  node().exits();
  await clock.pass(0);
  expect(nodes).toHaveLength(2);

  node().isObedient = false;
  node().fails('ERR_START_TIMEOUT');
  const held = host.stop({ block: true });
  await clock.pass(8 * SECOND);
  // Quitting is told false after eight seconds, since the node is still alive. Once it has exited,
  // asking again gives true and clears the failure.
  expect([await held, says()]).toEqual([false, 'failed ERR_STOP_TIMEOUT']);
  node().exits();
  await clock.pass(0);
  expect([await host.stop({ block: true }), says()]).toEqual([true, 'off']);
});

test('a node that ends long after the program stayed open lets the person turn the relay on again', async () => {
  const { host, clock, nodes, runs, turnOn, node } = createComputer();
  await runs();
  node().isObedient = false;
  const closing = host.stop({ block: true });
  await clock.pass(8 * SECOND);
  expect(await closing).toBe(false);
  // The program stays open after all, but the old node blocks the restart too, so this also gives
  // up after eight seconds. The later exit must still lift the block, or the relay could not be
  // turned on again.
  const staying = host.resume({ restart: true });
  await clock.pass(8 * SECOND);
  expect(await staying).toBe(false);
  void host.stop();
  node().exits();
  await clock.pass(0);
  expect(host.state()).toMatchObject({ status: 'off', blocked: false, wanted: false });
  await turnOn();
  expect(nodes).toHaveLength(2);
});

test('a relay that crashed comes back once, and again after the person turned it on anew', async () => {
  const { host, clock, nodes, says, runs, node } = createComputer();
  await runs();
  // The first round goes from node 1 to 2. Turning it on anew makes node 3, so the second round
  // ends at 4, which shows that the count of crashes starts over.
  for (const started of [2, 4]) {
    node().crashes();
    // The restart comes ten seconds after the crash: not yet at nine, but one second later.
    await clock.pass(9 * SECOND);
    expect([nodes.length, says()]).toEqual([started - 1, 'failed ERR_RELAY_EXITED']);
    await clock.pass(1 * SECOND);
    expect(nodes).toHaveLength(started);
    node().isReady();
    // The second crash is final. An hour brings no further node, and the wish is withdrawn as
    // well.
    node().crashes();
    await clock.pass(HOUR);
    expect([nodes.length, says(), host.state().wanted]).toEqual([started, 'failed ERR_CRASHED_TWICE', false]);
    await runs();
  }
});

test('behind a VPN the relay runs only when that forwards ports', async () => {
  const computer = createComputer();
  computer.network = { kind: 'vpn' };
  await computer.turnOn();
  const { reasonText, via } = computer.host.state();
  expect([computer.says(), reasonText, via]).toEqual([
    'cannot-host vpn',
    'A VPN is on. People can’t reach a relay behind it.',
    undefined,
  ]);
  // With a VPN that forwards ports, the start goes through, and the node is told which gateway to
  // ask.
  computer.network = { kind: 'vpn-forwarding', gateway: '10.2.0.1', publicAddress: '203.0.113.9' };
  await computer.turnOn();
  expect(computer.node().options.gateway).toBe('10.2.0.1');
  expect(computer.host.state().via).toBe('vpn');
});

test('the choice to start with the program counts only once it is kept', async () => {
  expectWarning('Call relay settings: not written');
  const computer = createComputer();
  computer.isDiskFull = true;
  // The choice must not change in memory when saving fails, or the page would show a setting that
  // is lost at the next start.
  expect(await computer.host.setStartOnOpen(true)).toBe(false);
  expect(computer.host.state().startOnOpen).toBe(false);
  computer.isDiskFull = false;
  expect(await computer.host.setStartOnOpen(true)).toBe(true);

  // A second computer with the saved settings plays the next opening of the program. It starts
  // without being turned on, since createComputer has set the account.
  const next = createComputer(computer.saved);
  await next.clock.pass(0);
  expect([next.says(), next.host.state().wanted]).toEqual(['starting', true]);
  await next.host.stop();
  // A page that reports its account again must not start the relay a second time after the person
  // stopped it.
  next.host.setContext({ participant: ANN, relays: [] });
  await next.clock.pass(HOUR);
  expect(next.says()).toBe('off');
});

test('only keys that cannot be read can be removed', async () => {
  const computer = createComputer();
  const { host, says } = computer;
  // Readable keys are kept and the answer is false. After a load has failed with ERR_IDENTITY they
  // may be removed, and that clears the failure too.
  expect(await host.removeKeys()).toBe(false);
  computer.keys = null;
  await computer.turnOn();
  expect(says()).toBe('failed ERR_IDENTITY');
  expect([await host.removeKeys(), says()]).toEqual([true, 'off']);
});
