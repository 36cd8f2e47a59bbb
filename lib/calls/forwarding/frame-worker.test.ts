/*
 * Drives `protectFrames` through streams in memory, with neither a connection nor a worker. One
 * call seals numbered frames, and others open copies of them, so what comes out shows which frames
 * were dropped. Calls that are given the same memory of repeats act as receivers behind one
 * forwarder.
 */
import { expect, onTestFinished, test } from 'vitest';
import { createFrameRepeats } from './frame-repeats.ts';
import { protectFrames } from './frame-worker.ts';

type Frame = { data: ArrayBuffer; getMetadata(): { mimeType?: string } };
const KEY = new Uint8Array(32).fill(7);
const [ANN, EVE] = ['a'.repeat(64), 'e'.repeat(64)] as const;

const soundFrame = (data: ArrayBuffer): Frame => ({ data, getMetadata: () => ({ mimeType: 'audio/opus' }) });
/**
 * Opus keeps one byte unencrypted, so the 0 stays readable and only the position is sealed.
 * Positions wrap at 256, so longer runs can be checked by their count alone.
 */
const numbered = (count: number) =>
  Array.from({ length: count }, (_, at) => soundFrame(new Uint8Array([0, at]).buffer));

/** One sender, or one receiver of a device's media. Returns the frames that remain. */
function open(direction: 'encrypt' | 'decrypt', repeats = createFrameRepeats(), device: string = ANN) {
  const [before, after] = [new TransformStream<Frame, Frame>(), new TransformStream<Frame, Frame>()];
  const { port1, port2: control } = new MessageChannel();
  onTestFinished(() => port1.close());
  void protectFrames(
    { readable: before.readable, writable: after.writable },
    { key: KEY, device, direction, control },
    repeats,
  );
  const [writer, reader] = [before.writable.getWriter(), after.readable.getReader()];
  return async (frames: readonly Frame[]) => {
    // Not awaited, because a write may settle only when the loop below reads, and waiting here
    // could then hang.
    for (const frame of frames) void writer.write(frame);
    void writer.close();
    const passed: Frame[] = [];
    for (let next = await reader.read(); !next.done; next = await reader.read()) passed.push(next.value);
    return passed;
  };
}

/**
 * `protectFrames` replaces `data` on the frame object itself, so without copies a second run would
 * get frames that are already opened.
 */
const again = (frames: readonly Frame[]) => frames.map(({ data }) => soundFrame(data.slice(0)));
const texts = (frames: readonly Frame[]) => frames.map(({ data }) => new Uint8Array(data)[1]);

test('a forwarder cannot play a sentence twice, neither at the same receiver nor at another one', async () => {
  const sealed = await open('encrypt')(numbered(5));
  const [first, second, third, fourth, last] = again(sealed) as [Frame, Frame, Frame, Frame, Frame];
  const repeats = createFrameRepeats();
  // frames may arrive in another order
  const heard = await open('decrypt', repeats)(again([second, first, fourth, second, third, first]));
  // Frames 1, 0 and 3 are new, the second 1 is dropped, 2 is late but new, and the second 0 is
  // dropped.
  expect(texts(heard)).toEqual([1, 0, 3, 2]);
  expect(texts(await open('decrypt', repeats)(again([first, last, fourth])))).toEqual([4]);
});

test('a frame that is older than all remembered ones counts as a repetition', async () => {
  const sealed = await open('encrypt')(numbered(1000));
  // Frame 1 comes after frame 999. As 1 is not above 999 - 256 = 743, it is refused, although its
  // place now holds 769 and no longer shows that it was missing.
  const late = sealed.splice(1, 1);
  expect(await open('decrypt')([...again(sealed), ...late])).toHaveLength(999);
});

test('a frame is sealed also where the browser does not name its codec', async () => {
  const sealed = await open('encrypt')([{ data: new Uint8Array([0, 7]).buffer, getMetadata: () => ({}) }]);
  expect(texts(await open('decrypt')(again(sealed)))).toEqual([7]);
});

test('a device cannot use up the numbers of another one', async () => {
  const sealed = await open('encrypt')(numbered(2));
  const repeats = createFrameRepeats();
  // The key is the same, so these frames do open, but their numbers are noted under the other
  // device.
  await open('decrypt', repeats, EVE)(again(sealed));
  expect(await open('decrypt', repeats)(again(sealed))).toHaveLength(2);
});
