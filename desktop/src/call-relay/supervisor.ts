import { type ChildProcess, spawn as spawnProcess } from 'node:child_process';
import { isAbsolute } from 'node:path';
import { isHexKey } from '../../../lib/check.ts';
import type { Clock } from '../../../lib/flow/clock.ts';
import { MOST_CONTROL_RELAYS } from './control-relays.ts';
import { isHostAddress } from './ipv4.ts';
import { createLineCutter, isPort, type NodeStatusLine, type PortmapReason, readStatusLine } from './node-lines.ts';
import { RelayError, type RelayErrorCode } from './relay-error.ts';
import type { RelayRunState } from './run-state.ts';

export type RelayRunOptions = {
  readonly turnSecret: string;
  readonly pairingPublicKey: string;
  readonly stateFile: string;
  readonly controlRelays: readonly string[];
  readonly bind: string;
  readonly listenPort: number;
  /** The gateway of a VPN that forwards ports. Without one the node finds the router of the home network. */
  readonly gateway?: string | undefined;
};

/** The parts of a child process that a run needs. */
export type NodeProcess = Pick<ChildProcess, 'stdin' | 'stdout' | 'kill'> & {
  on(event: 'exit' | 'close' | 'error', listener: (code: number | null) => void): unknown;
};

export type RelayRunNeeds = {
  readonly executable: string;
  readonly options: RelayRunOptions;
  readonly clock: Clock;
  /** Hears every new state, never before this module's call has returned. */
  changed(state: RelayRunState): void;
  readonly spawn?: (file: string, args: readonly string[], options: object) => NodeProcess;
};

/** One run of the node program. It holds its ports until its exit was seen, also when it has failed. */
export interface RelayRun {
  readonly exit: Promise<void>;
  /** Stops the node. The caller hears no state any more. Resolves at the exit, and rejects when that takes too long. */
  stop(): Promise<void>;
}

/** The node may have to wait for a slow router. */
const READY_WITHIN_MS = 120_000;
/** The node gives back its router ports before it exits. */
const EXIT_WITHIN_MS = 6000;
const KILLED_WITHIN_MS = 2000;

const CAPS = '--max-allocations 8 --max-per-user 2 --max-tcp-connections 16 --bytes-per-second 125000';
/** The node's exit code where the network keeps it from working. */
const CANNOT_HOST = 3;

/** Throws when the node cannot be started. The caller hears of later failures by `changed`. */
export function startRelayRun(needs: RelayRunNeeds): RelayRun {
  const { executable, options, clock, changed, spawn = spawnProcess } = needs;
  const args = supervisedArgs(options);
  let state: RelayRunState = { status: 'starting', local: { host: options.bind, port: options.listenPort } };
  let reason: PortmapReason = 'failed';
  let isUp = true;
  let hasExited = false;
  let ending: Promise<void> | undefined;
  let noteExit = () => {};
  const exit = new Promise<void>((resolve) => {
    noteExit = resolve;
  });

  const child = launch();
  publish(state);
  const giveUpWaiting = clock.later(() => fail('ERR_START_TIMEOUT'), READY_WITHIN_MS);
  child.on('exit', exited);
  child.on('close', exited); // a node that could not be started sends only this event
  child.on('error', () => fail('ERR_START_FAILED'));
  child.stdin?.on('error', () => fail('ERR_RELAY_EXITED'));
  const cut = createLineCutter((text) => {
    const line = readStatusLine(text);
    if (line && isUp) hear(line);
  });
  child.stdout?.setEncoding('utf8').on('data', cut);

  function launch(): NodeProcess {
    try {
      return spawn(executable, args, {
        env: childEnvironment(options.turnSecret),
        stdio: ['pipe', 'pipe', 'ignore'],
        windowsHide: true,
      });
    } catch {
      throw new RelayError('ERR_START_FAILED');
    }
  }

  function publish(next: RelayRunState): void {
    state = next;
    queueMicrotask(() => changed(next));
  }

  function hear(line: NodeStatusLine): void {
    if (line.event === 'lost') reason = line.reason;
    else if (line.event !== 'ready') publish({ ...state, ...newsIn(line, state) });
    else if (state.status === 'starting') {
      giveUpWaiting();
      const { endpoint, pairing, urls, allocationPorts } = line;
      publish({ ...state, status: 'running', endpoint, pairing, urls, allocationPorts });
    }
  }

  function fail(code: RelayErrorCode): void {
    if (!isUp) return;
    isUp = false;
    giveUpWaiting();
    const error = { code, message: new RelayError(code).message };
    publish(code === 'ERR_CANNOT_HOST' ? { status: 'cannot-host', error, reason } : { status: 'failed', error });
    end().catch(() => {}); // a caller that needs the node's ports waits for its exit by `stop`
  }

  function exited(code: number | null): void {
    if (hasExited) return;
    hasExited = true;
    if (code === CANNOT_HOST) fail('ERR_CANNOT_HOST');
    else fail(state.status === 'running' ? 'ERR_RELAY_EXITED' : 'ERR_START_FAILED');
    noteExit();
  }

  function end(): Promise<void> {
    if (hasExited) return Promise.resolve();
    ending ??= terminate();
    return ending;
  }

  async function terminate(): Promise<void> {
    child.stdin?.end();
    if (await exitsWithin(EXIT_WITHIN_MS)) return;
    child.kill('SIGKILL');
    if (!(await exitsWithin(KILLED_WITHIN_MS))) throw new RelayError('ERR_STOP_TIMEOUT');
  }

  function exitsWithin(milliseconds: number): Promise<boolean> {
    return new Promise((resolve) => {
      const giveUp = clock.later(() => resolve(false), milliseconds);
      void exit.then(() => {
        giveUp();
        resolve(true);
      });
    });
  }

  return {
    exit,
    stop() {
      isUp = false;
      giveUpWaiting();
      return end();
    },
  };
}

function newsIn(
  line: Exclude<NodeStatusLine, { readonly event: 'ready' | 'lost' }>,
  { mapping }: RelayRunState,
): Partial<RelayRunState> {
  switch (line.event) {
    case 'urls':
      return { urls: line.urls, allocationPorts: line.allocationPorts };
    case 'status':
      return { counts: line.counts };
    case 'control':
      return { control: { relays: line.relays } };
    case 'mapped':
      return { mapping: { ...line.mapping, restored: mapping?.restored ?? 0 } };
    case 'restored':
      return mapping ? { mapping: { ...mapping, restored: mapping.restored + line.restored } } : {};
  }
}

/** The node's command line, which every user of this computer can read. Throws on options that the node would refuse. */
export function supervisedArgs(options: RelayRunOptions): string[] {
  const { turnSecret, pairingPublicKey, stateFile, controlRelays, bind, listenPort, gateway } = options;
  const isRight =
    isHexKey(turnSecret) &&
    isHexKey(pairingPublicKey) &&
    isAbsolute(stateFile) &&
    controlRelays.length > 0 &&
    controlRelays.length <= MOST_CONTROL_RELAYS &&
    controlRelays.every((url) => url.startsWith('wss://')) &&
    isHostAddress(bind) &&
    isPort(listenPort) &&
    (gateway === undefined || isHostAddress(gateway));
  if (!isRight) throw new RelayError('ERR_CONFIG');
  return [
    'supervised',
    '--exit-on-stdin-close',
    '--map-ports',
    ...(gateway ? ['--gateway', gateway] : []),
    '--pairing-key',
    pairingPublicKey,
    '--state-file',
    stateFile,
    ...controlRelays.flatMap((url) => ['--control-relay', url]),
    '--bind',
    bind,
    '--listen-port',
    `${listenPort}`,
    ...CAPS.split(' '),
  ];
}

/** The node gets no other variable of this process. Windows needs `SystemRoot` to open sockets. */
function childEnvironment(turnSecret: string): Record<string, string> {
  const { SystemRoot = process.env.SYSTEMROOT } = process.env;
  const isNeeded = process.platform === 'win32' && SystemRoot;
  return { WIRREL_TURN_SECRET: turnSecret, ...(isNeeded && { SystemRoot }) };
}
