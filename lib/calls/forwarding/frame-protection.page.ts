/*
 * Sends a painted canvas from one peer connection to another in the same page, sealed and opened
 * by real workers, and reads the receiver's statistics to see whether pictures get through. The
 * setup gives both ends a key, connects them and returns two counters. The test starts with
 * different keys and then sets the same one on both sides.
 */
import { expect, onTestFinished, test } from 'vitest';
import { createFrameProtection } from './frame-protection.ts';

const openWorker = () => new Worker(new URL('./frame-worker-start.ts', import.meta.url), { type: 'module' });
const DEVICE = 'c'.repeat(64);
/**
 * A new array on each call, because `rekey` keeps the array that it gets and wipes it at the next
 * change.
 */
const epochKey = (byte: number) => new Uint8Array(32).fill(byte);

/** A picture that is sealed on its way from one connection to another. */
async function setUp(senderKey: Uint8Array, receiverKey: Uint8Array) {
  const canvas = document.createElement('canvas');
  const drawing = canvas.getContext('2d') as CanvasRenderingContext2D;
  // The canvas has to be repainted all the time, since its captured stream gets a frame only after
  // the picture has changed.
  const timer = setInterval(() => {
    drawing.fillStyle = `hsl(${Math.random() * 360} 80% 50%)`;
    drawing.fillRect(0, 0, 300, 150);
  }, 30);
  const [from, to] = [new RTCPeerConnection(), new RTCPeerConnection()];
  const [sending, receiving] = [createFrameProtection(openWorker), createFrameProtection(openWorker)];
  onTestFinished(() => {
    clearInterval(timer);
    for (const each of [from, to, sending, receiving]) each.close();
  });
  // Keys come first: without one, `protectSender` and `protectReceiver` return false.
  expect([sending.rekey(senderKey), receiving.rekey(receiverKey)]).toEqual([true, true]);
  from.onicecandidate = ({ candidate }) => candidate && to.addIceCandidate(candidate);
  to.onicecandidate = ({ candidate }) => candidate && from.addIceCandidate(candidate);
  const [track] = canvas.captureStream(30).getVideoTracks() as [MediaStreamTrack];
  // Frames of a codec for which `codecPrefixLength` gives null, such as H264, would all be
  // dropped.
  const vp8 = RTCRtpReceiver.getCapabilities('video')?.codecs.filter(({ mimeType }) => mimeType === 'video/VP8') ?? [];
  const transceiver = from.addTransceiver(track);
  transceiver.setCodecPreferences(vp8);
  expect(sending.protectSender(transceiver.sender, DEVICE)).toBe(true);
  let isProtected = false;
  to.ontrack = ({ receiver }) => {
    isProtected = receiving.protectReceiver(receiver, DEVICE);
  };
  await from.setLocalDescription();
  await to.setRemoteDescription(from.localDescription as RTCSessionDescription);
  await to.setLocalDescription();
  await from.setRemoteDescription(to.localDescription as RTCSessionDescription);
  expect(isProtected).toBe(true);
  async function decoded(): Promise<number> {
    const stats = [...(await to.getStats()).values()];
    return stats.find(({ type }) => type === 'inbound-rtp')?.framesDecoded ?? 0;
  }
  const arrived = async () =>
    [...(await to.getStats()).values()].find(({ type }) => type === 'inbound-rtp')?.packetsReceived ?? 0;
  return { sending, receiving, decoded, arrived };
}

test('holders of the room’s key can see the picture, also after the key has changed', async () => {
  const { sending, receiving, decoded, arrived } = await setUp(epochKey(1), epochKey(2));
  // Packets must have come in first, or zero decoded frames would prove nothing about the keys.
  await expect.poll(arrived).toBeGreaterThan(30);
  expect(await decoded()).toBe(0);
  for (const each of [sending, receiving]) each.rekey(epochKey(3));
  await expect.poll(decoded).toBeGreaterThan(5);
});
