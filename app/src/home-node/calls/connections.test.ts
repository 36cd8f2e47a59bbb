import { expect, test } from 'vitest';
import { createLife } from '../../../../lib/flow/life.ts';
import { checkNodeAccess } from '../../../../lib/home-node/access.ts';
import { nodeWithRoom } from '../../../../lib/home-node/home-node-fixture.ts';
import { expectWarning } from '../../../../testing/expect-warning.ts';
import type { NodeRoom } from '../node-room.ts';
import { prepareNodeConnections } from './connections.ts';

/** As far as it is looked at here. */
class SilentConnection extends EventTarget {
  signalingState = 'stable';
  connectionState = 'new';
  iceGatheringState = 'new';
  configuration: RTCConfiguration;
  constructor(configuration: RTCConfiguration) {
    super();
    this.configuration = configuration;
  }
  setConfiguration(next: RTCConfiguration) {
    this.configuration = next;
  }
  gathers() {
    this.iceGatheringState = 'gathering';
    this.dispatchEvent(new Event('icegatheringstatechange'));
  }
}

async function call() {
  const { clock, needs, room, grant, ben, mood } = await nodeWithRoom();
  const access = { access: await checkNodeAccess(needs, room, grant, ben), refresh() {} };
  const home = { node: room, access, device: ben, needs: { requests: needs } } as unknown as NodeRoom;
  const notices: string[] = [];
  const life = createLife();
  const open = (configuration: RTCConfiguration) => new SilentConnection(configuration) as unknown as RTCPeerConnection;
  const connections = await prepareNodeConnections(life, home, (text) => notices.push(text), open);
  const connection = connections.openConnection('direct', 'ab'.repeat(32)) as unknown as SilentConnection;
  const server = () => connection.configuration.iceServers?.[0];
  return { clock, mood, life, notices, connections, connection, server };
}

test('a call tries the node’s addresses one after the other, while it hears of no relay', async () => {
  const { clock, connection, server } = await call();
  const tried: unknown[] = [];
  for (let each = 0; each < 4; each++) {
    tried.push(server()?.urls);
    connection.gathers();
    await clock.pass(4000);
  }
  expect(connection.configuration.iceTransportPolicy).toBe('relay');
  expect(tried).toEqual([
    ['turn:node.example:3478?transport=udp'],
    ['turns:turn.node.example:443?transport=tcp'],
    ['turns:node.example:5349?transport=tcp'],
    ['turn:node.example:3478?transport=tcp'],
  ]);
});

test('before its login ends, a call has another, also when the node was away for a moment', async () => {
  expectWarning('A home node gives no login for calls');
  const { clock, mood, connections, server } = await call();
  let renewed = 0;
  connections.onEnding(() => renewed++);
  const first = server()?.username;
  mood.answer = () => new Response('', { status: 502 });
  await clock.pass(250_000);
  expect([renewed, server()?.username]).toEqual([0, first]);
  delete mood.answer;
  await clock.pass(10_000);
  expect(renewed).toBe(1);
  expect(server()?.username).not.toBe(first);
});
