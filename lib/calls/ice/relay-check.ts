import type { Clock } from '../../flow/clock.ts';
import { inTime } from '../../flow/until-aborted.ts';
import { type IceServer, relayOnlyIceConfig, relayServerIceServers } from './ice-servers.ts';
import type { TurnLogin } from './turn-settings.ts';

/** The message that is sent there and back. */
export type Echo = { readonly channel: string; readonly text: string };

/** Whether a relay accepts this device's login, and whether data passes through it. */
export type RelayCheck = { readonly allocated: boolean; readonly path: boolean };

const CHECK_MS = 12_000;
const CHECK: Echo = { channel: 'relay-check', text: 'quendle-relay-check' };
const FAILED = 'The relay test did not complete. Check the login, network and server, then try again.';

/** Sends a message from this device to itself, only through the relay. */
export async function runRelayCheck(
  servers: readonly IceServer[],
  clock: Clock,
  signal?: AbortSignal,
): Promise<RelayCheck> {
  let allocated = false;
  const ends: RTCPeerConnection[] = [];
  try {
    const configuration = relayOnlyIceConfig(servers);
    const [near, far] = [new RTCPeerConnection(configuration), new RTCPeerConnection(configuration)] as const;
    ends.push(near, far);
    for (const end of ends) {
      end.addEventListener('icecandidate', ({ candidate }) => {
        allocated ||= candidate !== null;
      });
    }
    await inTime(clock, CHECK_MS, FAILED, () => echo(near, far, CHECK), signal);
    return { allocated, path: true };
  } catch {
    return { allocated, path: false };
  } finally {
    for (const end of ends) closeOnceGathered(end);
  }
}

/**
 * A relay still has to be told when it gives a place to a connection that was closed while it was asked: otherwise it keeps the place
 * for ten minutes. A person has two places at a member's relay, and then lacks one for their next call.
 */
export function closeOnceGathered(connection: RTCPeerConnection): void {
  if (connection.iceGatheringState !== 'gathering') connection.close();
  else connection.addEventListener('icegatheringstatechange', () => connection.close());
}

/** Throws the sentence that is shown when no data passes. */
export async function testRelayServer(login: TurnLogin, clock: Clock, signal: AbortSignal): Promise<void> {
  const { allocated, path } = await runRelayCheck(relayServerIceServers(login), clock, signal);
  if (path) return;
  console.warn(allocated ? 'A call relay passes nothing on.' : 'A call relay does not let this device in.');
  throw new Error(FAILED);
}

/** Connects the two, and resolves when a message has gone there and back. */
export async function echo(
  near: RTCPeerConnection,
  far: RTCPeerConnection,
  { channel: name, text }: Echo,
): Promise<void> {
  const channel = near.createDataChannel(name);
  channel.addEventListener('open', () => channel.send(text));
  far.addEventListener('datachannel', ({ channel: answering }) => {
    answering.addEventListener('message', ({ data }) => answering.send(data));
  });
  const isBack = new Promise<void>((resolve, reject) => {
    channel.addEventListener('message', ({ data }) => data === text && resolve());
    near.addEventListener(
      'connectionstatechange',
      () => near.connectionState === 'failed' && reject(new Error(FAILED)),
    );
  });
  isBack.catch(() => {}); // it may fail before the caller waits for it
  const farKnows = passCandidates(near, far);
  const nearKnows = passCandidates(far, near);
  await near.setLocalDescription();
  await far.setRemoteDescription(near.localDescription as RTCSessionDescription);
  farKnows();
  await far.setLocalDescription();
  await near.setRemoteDescription(far.localDescription as RTCSessionDescription);
  nearKnows();
  await isBack;
}

/** Holds candidates back until the other end has its description. Returns the function to call then. */
function passCandidates(from: RTCPeerConnection, to: RTCPeerConnection): () => void {
  const { promise: isDescribed, resolve } = Promise.withResolvers<void>();
  from.addEventListener('icecandidate', async ({ candidate }) => {
    await isDescribed;
    if (candidate && to.signalingState !== 'closed') await to.addIceCandidate(candidate);
  });
  return resolve;
}
