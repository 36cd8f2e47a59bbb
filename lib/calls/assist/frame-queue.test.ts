/*
 * Drives a frame queue by hand, with a clock that moves only on request, and records which frame
 * numbers pass and how often a carrier or a complete picture is requested. Each queue starts with
 * one unused carrier, so the first fitting frame passes at once.
 */
import { expect, test } from 'vitest';
import { type CarriedFrame, createFrameQueue } from './frame-queue.ts';

/** A frame of the same length as a sealed one, with its number in the right place. */
function sealed(counter: number, type: string | undefined = 'delta'): CarriedFrame {
  // Long enough to count as sealed; a shorter frame would be dropped before its number is read.
  const data = new Uint8Array(40);
  new DataView(data.buffer).setUint32(35, counter);
  return { data: data.buffer, ...(type && { type }) };
}
const numberOf = ({ data }: CarriedFrame) => new DataView(data).getUint32(35);
const carrier = (type = 'delta'): CarriedFrame => ({ data: new ArrayBuffer(1), type });

function open(isPicture = true) {
  const passed: number[] = [];
  const done = { made: 0, asked: 0 };
  let now = 0;
  const queue = createFrameQueue<CarriedFrame>({
    isPicture,
    nowMs: () => now,
    makeCarrier: () => void done.made++,
    askWhole: () => void done.asked++,
    pass(out, back) {
      passed.push(numberOf(out));
      expect(back.data.byteLength).toBe(1);
    },
  });
  // This frame is dropped and only requests a carrier, which is why the counts of made carriers
  // begin at 1.
  queue.arrive(sealed(0, 'key')); // the far side is not connected yet
  queue.carry(carrier('key'));
  return {
    ...queue,
    passed,
    done,
    later: (milliseconds: number) => {
      now += milliseconds;
    },
  };
}

test('each frame travels in one of this device’s own, and none of those is left out', () => {
  const { arrive, carry, passed, done } = open();
  arrive(sealed(1, 'key'));
  expect([passed, done.made]).toEqual([[1], 1]);
  arrive(sealed(2));
  arrive(sealed(3));
  carry(carrier());
  // the encoder left one out, and another one is made instead
  expect([passed, done.made]).toEqual([[1, 2], 4]);
  // The first carrier takes frame 3, and the other two wait for 4 and 5, so no more are made.
  for (let count = 0; count < 3; count++) carry(carrier());
  for (const next of [4, 5]) arrive(sealed(next));
  expect([passed, done.made]).toEqual([[1, 2, 3, 4, 5], 4]);
});

test('after a gap only a complete picture is forwarded, which is requested until it comes', () => {
  const { arrive, carry, passed, done, later } = open();
  for (const frame of [sealed(1, 'key'), sealed(3), sealed(4)]) arrive(frame);
  // Frame 4 follows 3 without a gap but is still held back, and its request falls within the 500
  // ms pause.
  expect([passed, done.asked]).toEqual([[1], 1]);
  later(500);
  arrive(sealed(5));
  expect(done.asked).toBe(2);
  arrive(sealed(6, 'key'));
  carry(carrier());
  expect(passed).toEqual([1, 6]);

  // the far side has lost it, and asks this device
  later(500);
  arrive(sealed(7));
  carry(carrier('key'));
  expect(done.asked).toBe(3);
  arrive({ data: new ArrayBuffer(3), type: 'key' });
  expect(passed).toEqual([1, 6, 7]);
});

test('sound that waits too long is left out', () => {
  const { arrive, carry, passed } = open(false);
  arrive(sealed(1, undefined));
  // Of the 18 frames from 2 to 19 only 15 may wait, so 2, 3 and 4 are dropped and 5 is next.
  for (let next = 2; next < 20; next++) arrive(sealed(next, undefined));
  carry(carrier());
  expect(passed).toEqual([1, 5]);
});
