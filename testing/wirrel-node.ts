/*
 * Runs a TURN server and the node that hands it out, and reports on both as JSON lines. The TURN
 * server is started first, since the node is announced as `ready` only when calls can be relayed.
 * Its log feeds the counters that go out with each `status`. The end of the standard input closes
 * both, and the process exits once the TURN server has ended.
 */
import { createHmac } from 'node:crypto';
import { parseArgs } from 'node:util';
import { WebSocket } from 'ws';
import type { RelaySocket } from '../lib/nostr/relay-client.ts';
import { startCallRelayNode } from './call-relay-node.ts';
import { startTurnServer } from './turn.ts';
import { RELAY_NAME, type WirrelNodeOptions } from './wirrel-node-program.ts';

const ARGUMENTS = {
  'exit-on-stdin-close': { type: 'boolean' },
  'map-ports': { type: 'boolean' },
  gateway: { type: 'string' },
  'pairing-key': { type: 'string', default: '' },
  'state-file': { type: 'string' },
  'control-relay': { type: 'string', multiple: true, default: [] as string[] },
  bind: { type: 'string', default: '' },
  'listen-port': { type: 'string', default: '' },
  'max-allocations': { type: 'string', default: '' },
  'max-per-user': { type: 'string', default: '' },
  'max-tcp-connections': { type: 'string' },
  'bytes-per-second': { type: 'string', default: '' },
} as const;

/** Addresses that guests may not reach: the router and the printer of the relay's host. */
const NOT_FOR_GUESTS = [
  '0.0.0.0-0.255.255.255',
  '10.0.0.0-10.255.255.255',
  '100.64.0.0-100.127.255.255',
  '127.0.0.0-127.255.255.255',
  '169.254.0.0-169.254.255.255',
  '172.16.0.0-172.31.255.255',
  '192.168.0.0-192.168.255.255',
];

/**
 * Stands in for the node program that runs a call relay: the same arguments and the same lines. It opens no ports of a
 * router, so only this computer and its network reach it.
 */
export async function runWirrelNode({ certificate, goesOn = false }: WirrelNodeOptions): Promise<void> {
  // Positional words are let through because the program is started with `supervised`. An unknown
  // option throws.
  const { values } = parseArgs({ options: ARGUMENTS, allowPositionals: true });
  const secret = process.env.WIRREL_TURN_SECRET ?? '';
  // The result depends on the secret and the name alone, so a restart with the same secret keeps
  // the node's key and its pairing id.
  const derive = (name: string) => createHmac('sha256', secret).update(name).digest();
  const say = (event: string, more: object) => console.log(JSON.stringify({ v: 1, event, ...more }));
  const { bind } = values;
  const port = values['listen-port'];

  // The sessions that are open now. Being a set, it counts a session once even if its line comes
  // twice.
  const uses = new Set<string>();
  let bytesRelayed = 0;
  let lastAllocation: number | null = null;
  const readLog = (line: string) => {
    // A line about anything else leaves `what` undefined, and then nothing changes and nothing is
    // said.
    const [, session = '', what] = /session (\d+): (new|closed|usage)/.exec(line) ?? [];
    if (what === 'new') {
      uses.add(session);
      lastAllocation = Math.floor(Date.now() / 1000);
    }
    if (what === 'closed') uses.delete(session);
    // Received and sent bytes are added up: `rp=3, rb=300, sp=2, sb=200` adds 500. The packet
    // counts `rp` and `sp` do not match.
    for (const [, bytes] of what === 'usage' ? line.matchAll(/ [rs]b=(\d+)/g) : []) bytesRelayed += Number(bytes);
    if (what) say('status', { allocations: uses.size, bytesRelayed, lastAllocation });
  };

  const turn = await startTurnServer(
    [
      'use-auth-secret',
      `static-auth-secret=${secret}`,
      'realm=quendle',
      `listening-ip=${bind}`,
      'listening-ip=127.0.0.1',
      `relay-ip=${bind}`,
      `listening-port=${port}`,
      'min-port=49200',
      'max-port=49215',
      `user-quota=${values['max-per-user']}`,
      `total-quota=${values['max-allocations']}`,
      `max-bps=${values['bytes-per-second']}`,
      ...NOT_FOR_GUESTS.map((range) => `denied-peer-ip=${range}`),
      `allowed-peer-ip=${bind}`,
      'no-rfc5780',
      'no-multicast-peers',
      'verbose',
    ],
    readLog,
  );
  const urls = ['udp', 'tcp'].map((transport) => `turn:127.0.0.1:${port}?transport=${transport}`);
  const pairing = derive('pairing').toString('base64url');
  const openSocket = (url: string) => {
    const socket = new WebSocket(url.replace(RELAY_NAME, '127.0.0.1'), { ca: certificate });
    // Without a listener, an `error` event would be thrown and end the whole process.
    socket.on('error', () => {}); // it closes, and is dialled again
    return socket as unknown as RelaySocket;
  };
  const node = startCallRelayNode({
    secretKey: derive('node'),
    pairing: { id: pairing, publicKey: values['pairing-key'] },
    relays: values['control-relay'],
    turn: { urls, secret },
    connected: (relays) => say('control', { relays }),
    openSocket,
  });
  say('ready', { endpoint: node.endpoint, pairing, urls, relayPortMap: [] });

  // Tells the two endings apart: exit code 0 after a request, 1 when the TURN server ended by
  // itself. It has to be set before `turn.close()`.
  let wasAsked = false;
  void turn.ended.then(() => process.exit(wasAsked ? 0 : 1));
  // `end` comes only from a stream that is being read, so the input is read and thrown away.
  process.stdin.resume();
  process.stdin.once('end', () => {
    // The node then keeps running, and only a signal can end it.
    if (goesOn) return;
    wasAsked = true;
    node.close();
    void turn.close();
  });
}
