import type { RouteTier } from '../../../../lib/calls/peers/route-tier.ts';
import type { Life } from '../../../../lib/flow/life.ts';
import { NodeRequestError } from '../../../../lib/home-node/request-error.ts';
import { type NodeTurnCredentials, nodeTurnCredentials } from '../../../../lib/home-node/turn-credentials.ts';
import type { NodeRoom } from '../node-room.ts';
import { inOrder } from './turn-urls.ts';

type Open = (configuration: RTCConfiguration) => RTCPeerConnection;

/** Before a login ends. Until then each connection has another way, by the next one. */
const RENEWED_BEFORE_MS = 60_000;
const AGAIN_MS = 5000;
/** Some networks let nothing through but what looks like the web. */
const RELAY_FOUND_MS = 4000;
/** The relay answers, so another address of it would say the same. */
const REFUSALS = [401, 403, 486, 508];
const FULL = [486, 508];

const NO_ROOM = 'Your Quendle node has no room for more calls now.';

/** The connections of one call in a room on a home node. They lead over that node's relay alone, and nobody learns an address of anybody. */
export async function prepareNodeConnections(
  life: Life,
  { node, access, device, needs }: NodeRoom,
  notice: (text: string) => void,
  open: Open = (configuration) => new RTCPeerConnection(configuration),
) {
  const { clock } = needs.requests;
  const requests = { ...needs.requests, signal: life.signal };
  const opened = new Map<RTCPeerConnection, string | null>();
  let login = await fetchLogin();
  let urls = inOrder(login.urls);
  let findNewWays = () => {};
  let stopWaiting = () => {};
  life.onClose(() => stopWaiting());
  waitForEnd();

  async function fetchLogin(): Promise<NodeTurnCredentials> {
    if (!access.access) {
      access.refresh();
      throw new NodeRequestError('unavailable');
    }
    if (access.access.callsFull) notice(NO_ROOM);
    return nodeTurnCredentials(requests, node, access.access, device);
  }

  function waitForEnd(): void {
    const left = login.expiresAt * 1000 - clock.nowMs() - RENEWED_BEFORE_MS;
    stopWaiting = clock.later(() => void renew(), Math.max(AGAIN_MS, left));
  }

  async function renew(): Promise<void> {
    try {
      login = await fetchLogin();
      urls = [...urls.filter((url) => login.urls.includes(url)), ...login.urls.filter((url) => !urls.includes(url))];
      lookAgain();
      waitForEnd();
    } catch (error) {
      if (life.signal.aborted) return;
      console.warn('A home node gives no login for calls, and is asked again:', error);
      stopWaiting = clock.later(() => void renew(), AGAIN_MS);
    }
  }

  const configuration = (): RTCConfiguration => ({
    bundlePolicy: 'max-bundle',
    iceTransportPolicy: 'relay',
    iceServers: [{ urls: urls.slice(0, 1), username: login.username, credential: login.credential }],
  });

  function standing(): readonly RTCPeerConnection[] {
    for (const connection of opened.keys()) if (connection.signalingState === 'closed') opened.delete(connection);
    return [...opened.keys()];
  }

  function lookAgain(): void {
    for (const connection of standing()) connection.setConfiguration(configuration());
    findNewWays();
  }

  /** Goes on by the relay's next address when nothing is heard from this one. */
  function watch(connection: RTCPeerConnection): void {
    let stop = () => {};
    let isSettled = false;
    const settle = () => {
      isSettled = true;
      stop();
    };
    connection.addEventListener('icegatheringstatechange', () => {
      stop();
      if (connection.iceGatheringState === 'gathering') isSettled = false;
      if (connection.iceGatheringState === 'new' || isSettled) return;
      const [tried] = urls;
      stop = clock.later(() => {
        if (connection.signalingState === 'closed' || connection.connectionState === 'connected') return;
        // another connection may have found out before
        if (urls[0] === tried) urls = [...urls.slice(1), ...urls.slice(0, 1)];
        lookAgain();
      }, RELAY_FOUND_MS);
    });
    connection.addEventListener('icecandidate', ({ candidate }) => candidate?.type === 'relay' && settle());
    connection.addEventListener('icecandidateerror', ({ errorCode }) => {
      if (REFUSALS.includes(errorCode)) settle();
      if (FULL.includes(errorCode)) notice(NO_ROOM);
    });
    life.onClose(() => stop());
  }

  return {
    openConnection(_tier: RouteTier, to?: string): RTCPeerConnection {
      const connection = open(configuration());
      opened.set(connection, to ?? null);
      watch(connection);
      return connection;
    },
    connectionTo(to: string | null): RTCPeerConnection | null {
      const all = standing().filter((each) => opened.get(each) === to);
      return all.findLast(({ connectionState }) => connectionState === 'connected') ?? all.at(-1) ?? null;
    },
    allowRelays: (connection: RTCPeerConnection): void => connection.setConfiguration(configuration()),
    hasRelay: true,
    hidesAddress: true,
    onEnding(listener: () => void): void {
      findNewWays = listener;
    },
  };
}
