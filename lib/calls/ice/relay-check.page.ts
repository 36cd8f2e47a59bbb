/*
 * Checks in a real browser when `closeOnceGathered` closes a connection, by calling it once during
 * gathering and once on an idle connection.
 */
import { expect, test } from 'vitest';
import { closeOnceGathered } from './relay-check.ts';

test('a connection that still asks a relay for a place closes after the answer, and any other one at once', async () => {
  const [asking, idle] = [new RTCPeerConnection(), new RTCPeerConnection()];
  // Without a channel or media the offer would have nothing to gather candidates for, and the
  // state would not change.
  asking.createDataChannel('check');
  const states = new Promise((resolve) => {
    const begun = () => {
      closeOnceGathered(asking);
      resolve([asking.iceGatheringState, asking.signalingState]);
    };
    asking.addEventListener('icegatheringstatechange', begun, { once: true });
  });
  await asking.setLocalDescription();
  expect(await states).toEqual(['gathering', 'have-local-offer']);
  await expect.poll(() => asking.signalingState).toBe('closed');
  closeOnceGathered(idle);
  expect(idle.signalingState).toBe('closed');
});
