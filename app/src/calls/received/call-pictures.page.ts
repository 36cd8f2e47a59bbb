import { afterEach, expect, test, vi } from 'vitest';
import { lastPacketAt } from '../../../../lib/calls/media/track-progress.ts';
import { systemClock } from '../../../../lib/flow/clock.ts';
import { type CallPictures, createCallPictures, type SentPicture } from './call-pictures.ts';

/** A camera that gives a picture whenever it is told to, or keeps giving them. */
function openCamera() {
  const canvas = document.createElement('canvas');
  const pen = canvas.getContext('2d') as CanvasRenderingContext2D;
  const [track] = canvas.captureStream().getTracks() as [MediaStreamTrack];
  let timer = 0;
  return {
    track,
    isOn(on: boolean) {
      clearInterval(timer);
      if (on) timer = window.setInterval(() => pen.fillRect(Math.random() * 100, 0, 10, 10), 40);
    },
  };
}

const onChange = vi.fn();
let pictures: CallPictures;
afterEach(() => {
  pictures.close();
  vi.restoreAllMocks();
});

function follow(track: MediaStreamTrack | null, isAdvertised = true, packetAt = () => 0): void {
  const sent: Omit<SentPicture, 'track'> = {
    participant: 'ben',
    device: 'ben-phone',
    role: 'camera',
    isOwn: false,
    isAdvertised,
    packetAt,
  };
  pictures.follow(track ? [{ ...sent, track }] : []);
}

const videos = () => pictures.shown.map(({ video }) => video);
/** As the stage does. */
const place = () => document.body.replaceChildren(...videos());

test('a picture is there from its first frame on, stays while another camera begins, and goes when it is off', async () => {
  pictures = createCallPictures({ document, clock: systemClock, onChange });
  const [first, second] = [openCamera(), openCamera()];
  follow(first.track);
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(videos()).toEqual([]);
  first.isOn(true);
  await expect.poll(videos).toHaveLength(1);
  await expect.poll(() => onChange.mock.calls.length).toBeGreaterThan(0);
  place();
  const [video] = videos();
  follow(first.track);
  expect(videos()[0] === video).toBe(true);

  follow(second.track);
  first.isOn(false);
  expect(videos()[0] === video).toBe(true);
  second.isOn(true);
  await expect.poll(() => videos()[0] !== video).toBe(true);
  place();

  // the word that it is off may come before the last picture, and the other way round
  follow(second.track, false);
  await new Promise((resolve) => setTimeout(resolve, 1200));
  expect(videos()).toHaveLength(1);
  second.isOn(false);
  await expect.poll(videos).toEqual([]);
  follow(second.track);
  second.isOn(true);
  await expect.poll(videos).toHaveLength(1);
  follow(null);
  expect(videos()).toEqual([]);
});

test('a picture that is out of sight rests, and goes on when it has a place', async () => {
  pictures = createCallPictures({ document, clock: systemClock, onChange });
  const camera = openCamera();
  camera.isOn(true);
  follow(camera.track);
  await expect.poll(() => videos()[0]?.paused).toBe(true);
  // nobody who turns to them later finds a picture of somebody whose camera is off
  follow(camera.track, false);
  await expect.poll(videos).toEqual([]);
  follow(camera.track);
  await expect.poll(videos).toHaveLength(1);
  place();
  await videos()[0]?.play();
  await new Promise((resolve) => setTimeout(resolve, 1200));
  expect(videos()[0]?.paused).toBe(false);
});

test.each([
  ['counts', true],
  ['does not count', false],
])(
  'where the browser %s frames, a picture that arrives is seen whatever the room says of it, and goes when its sender switches it off',
  async (_, counts) => {
    const none = { totalVideoFrames: 0, droppedVideoFrames: 0 } as VideoPlaybackQuality;
    if (!counts) vi.spyOn(HTMLVideoElement.prototype, 'getVideoPlaybackQuality').mockReturnValue(none);
    const [here, there] = [new RTCPeerConnection(), new RTCPeerConnection()];
    for (const [from, to] of [
      [here, there],
      [there, here],
    ] as const) {
      from.addEventListener('icecandidate', ({ candidate }) => void (candidate && to.addIceCandidate(candidate)));
    }
    const { sender } = there.addTransceiver('video');
    await there.setLocalDescription();
    await here.setRemoteDescription(there.localDescription as RTCSessionDescription);
    await here.setLocalDescription();
    await there.setRemoteDescription(here.localDescription as RTCSessionDescription);
    const [transceiver] = here.getTransceivers() as [RTCRtpTransceiver];

    pictures = createCallPictures({ document, clock: systemClock, onChange });
    follow(transceiver.receiver.track, false, () => lastPacketAt(transceiver));
    const camera = openCamera();
    camera.isOn(true);
    for (let time = 0; time < 2; time++) {
      await sender.replaceTrack(camera.track);
      await expect.poll(videos).toHaveLength(1);
      place();
      await sender.replaceTrack(null);
      await expect.poll(videos).toEqual([]);
    }
    await new Promise((resolve) => setTimeout(resolve, 1500));
    expect(videos()).toEqual([]);
    for (const each of [here, there]) each.close();
  },
);
