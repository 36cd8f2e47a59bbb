import { expect, onTestFinished, vi } from 'vitest';
import type { Rect, RedactionState } from '../../../../../lib/desktop-bridge.ts';
import { createListeners } from '../../../../../lib/flow/listeners.ts';
import type { RedactionBridge } from './boxes/boxes.ts';

export const SCREEN = { width: 640, height: 360 };
const SECRET = [255, 0, 255];

/** A person's screen: of one colour, but for what nobody else may see. */
export function openScreen(first: Rect) {
  const canvas = Object.assign(document.createElement('canvas'), SCREEN);
  const ctx = canvas.getContext('2d') as CanvasRenderingContext2D;
  let [shown, colour, isFrozen] = [first, '#0a0', false];
  const draw = (secret: Rect, ground = '#0a0') => {
    [shown, colour] = [secret, ground];
    ctx.fillStyle = ground;
    ctx.fillRect(0, 0, canvas.width, canvas.height);
    ctx.fillStyle = `rgb(${SECRET})`;
    ctx.fillRect(secret.x, secret.y, secret.width, secret.height);
  };
  draw(first);
  const { picture, source, delay } = delayFrames(canvas.captureStream(60).getVideoTracks()[0] as MediaStreamTrack);
  const stream = new MediaStream([picture]);
  // engines capture a screen again and again, also when nothing changes on it
  const timer = setInterval(() => isFrozen || source.readyState === 'ended' || draw(shown, colour), 16);
  onTestFinished(() => clearInterval(timer));
  const context = new AudioContext();
  const sound = context.createMediaStreamDestination().stream.getAudioTracks()[0] as MediaStreamTrack;
  stream.addTrack(sound);
  return {
    canvas,
    draw,
    stream,
    sound,
    picture,
    delay,
    /** The capture gives no frames for a while. */
    freeze(next: boolean) {
      isFrozen = next;
    },
  };
}

/** As a busy computer does, which hands them on late and with the time at which they were captured. */
function delayFrames(source: MediaStreamTrack) {
  const picture = new MediaStreamTrackGenerator({ kind: 'video' });
  const writer = picture.writable.getWriter();
  let lateMs = 0;
  const pass = new WritableStream<VideoFrame>({
    write(frame) {
      const hand = () => writer.write(frame).catch(() => frame.close());
      if (lateMs > 0) setTimeout(hand, lateMs);
      else void hand();
    },
  });
  void new MediaStreamTrackProcessor({ track: source, maxBufferSize: 100 }).readable.pipeTo(pass).catch(() => {});
  const stop = picture.stop.bind(picture);
  picture.stop = () => {
    source.stop();
    stop();
  };
  return {
    picture,
    source,
    delay(milliseconds: number) {
      lateMs = milliseconds;
    },
  };
}

export type Seen = { readonly secret: number; readonly ground: number };

/** Looks at every single frame that leaves the device: how many of its pixels show the secret, or the ground around it. */
export function watchFrames(track: MediaStreamTrack): readonly Seen[] {
  const seen: Seen[] = [];
  const ctx = new OffscreenCanvas(1, 1).getContext('2d', { willReadFrequently: true });
  if (!ctx) throw new Error('No context.');
  const frames = new MediaStreamTrackProcessor({ track, maxBufferSize: 100 }).readable;
  const look = new WritableStream<VideoFrame>({
    write(frame) {
      const { displayWidth: width, displayHeight: height } = frame;
      Object.assign(ctx.canvas, { width, height });
      ctx.drawImage(frame, 0, 0);
      frame.close();
      const { data } = ctx.getImageData(0, 0, width, height);
      const counts = { secret: 0, ground: 0 };
      for (let at = 0; at < data.length; at += 4) {
        const [red = 0, green = 0, blue = 0] = [data[at], data[at + 1], data[at + 2]];
        if (red > 100 && blue > 100) counts.secret += 1;
        else if (green > 100) counts.ground += 1;
      }
      seen.push(counts);
    },
  });
  void frames.pipeTo(look).catch(() => {});
  return seen;
}

/** The desktop with one display, which the person shares. */
export function fakeDesktop(...boxes: Rect[]) {
  const states = createListeners<[RedactionState]>();
  let state: RedactionState = {
    boxes: boxes.map((bounds, index) => ({ id: `${index}`, on: true, bounds })),
    displays: [{ id: '1', bounds: { x: 0, y: 0, ...SCREEN }, scaleFactor: 1 }],
    source: { kind: 'screen', displayId: '1' },
    settleUntil: 0,
  };
  const acts: unknown[][] = [];
  const bridge: { -readonly [Name in keyof RedactionBridge]: RedactionBridge[Name] } = {
    redactionBegin: async () => state,
    redactionState: async () => state,
    redactionAction: (...act) => void acts.push(act),
    onRedactionState: states.add,
  };
  return {
    bridge,
    acts,
    change(next: Partial<RedactionState>) {
      state = { ...state, ...next };
      states.tell(state);
    },
  };
}

/** The windows that a test has opened, in which somebody captures `screen`. */
export function watchWindows(screen: () => Promise<MediaStream>): readonly Window[] {
  const opened: Window[] = [];
  const open = window.open.bind(window);
  vi.spyOn(window, 'open').mockImplementation((...args) => {
    const own = open(...args) as Window;
    opened.push(own);
    own.navigator.mediaDevices.getDisplayMedia = screen;
    return own;
  });
  onTestFinished(() => {
    vi.restoreAllMocks();
    for (const own of opened) own.close();
  });
  return opened;
}

/** What somebody can press there, by its words or its name. */
export async function press(own: Window | undefined, name: string): Promise<void> {
  const find = () =>
    [...(own?.document.querySelectorAll('button') ?? [])].find(
      (button) => [button.textContent, button.ariaLabel].includes(name) && !button.disabled,
    );
  await expect.poll(find, { message: name }).toBeDefined();
  find()?.click();
}

export const readsIn = (own: Window | undefined) => own?.document.querySelector('[role="status"]')?.textContent;
export const NO_MARKS = {
  on: () => [],
  onChange: () => () => {},
  wipe() {},
  openPen: () => ({ begin() {}, move() {}, end() {} }),
};
