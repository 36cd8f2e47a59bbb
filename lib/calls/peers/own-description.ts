import type { Clock } from '../../flow/clock.ts';

/** Longer than a good server takes to report this device's public address. */
const GATHERING_MS = 200;

/**
 * Returns this side's description with the addresses that are found at once, because each of them alone would be one more
 * event.
 */
export async function ownDescription(connection: RTCPeerConnection, clock: Clock): Promise<string | undefined> {
  await connection.setLocalDescription();
  await new Promise<void>((resolve) => {
    const stopWaiting = clock.later(done, GATHERING_MS);
    connection.addEventListener('icegatheringstatechange', look);
    look();
    function look(): void {
      if (connection.iceGatheringState === 'complete') done();
    }
    function done(): void {
      stopWaiting();
      connection.removeEventListener('icegatheringstatechange', look);
      resolve();
    }
  });
  return connection.localDescription?.sdp;
}
