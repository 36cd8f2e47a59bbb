/*
 * Follows one store of recordings through saving, an empty successor, discarding and forgetting,
 * and looks each time at which copies on the disk were removed. The steps build on each other, so
 * their order matters.
 */
import { expect, test, vi } from 'vitest';
import { createKeptRecording } from './kept-recording.ts';

const file = (text: string) => new File([text], 'call.webm');

test('a recording is kept until the person discards it or its room goes, and on the disk until they have it elsewhere', async () => {
  const kept = createKeptRecording();
  const copy = () => ({ isWhole: true, remove: vi.fn() });
  const [saved, empty, discarded, forgotten] = [copy(), copy(), copy(), copy()];
  const removed = () => [saved, empty, discarded, forgotten].map(({ remove }) => remove.mock.calls.length > 0);
  // Not awaited yet: `finish` notes the room before its first wait, so the next line already sees
  // it as finishing.
  const finished = kept.finish('choir', Promise.resolve(file('one')), saved);
  expect([kept.isFinishing, kept.isUnsaved]).toEqual([true, true]);
  expect(await finished).toBe(kept.current?.file);
  expect(removed()).toEqual([false, false, false, false]);
  kept.noteSaved();
  expect([kept.isFinishing, kept.isUnsaved]).toEqual([false, false]);

  // An empty file removes its own copy alone and leaves the recording of three bytes in place.
  expect(await kept.finish('choir', Promise.resolve(file('')), empty)).toBeNull();
  expect(kept.current?.file.size).toBe(3);
  kept.forgetRoom('garden');
  expect(kept.current).not.toBeNull();
  kept.forgetRoom('choir');
  expect(kept.current).toBeNull();

  await kept.finish('choir', Promise.resolve(file('two')), discarded);
  expect(removed()).toEqual([true, true, false, false]);
  kept.discard();

  const late = kept.finish('choir', Promise.resolve(file('three')), forgotten);
  // Forgetting the room clears the pending mark, so the file that arrives afterwards is given up
  // and its copy removed.
  kept.forgetRoom('choir');
  expect([await late, kept.current]).toEqual([null, null]);
  expect(removed()).toEqual([true, true, true, true]);
});

test('closing the program loses only a recording that neither the disk nor the person has', async () => {
  const kept = createKeptRecording();
  const copy = { isWhole: false, remove: vi.fn() };
  const finished = kept.finish('choir', Promise.resolve(file('words')), copy);
  expect(kept.mayBeLost).toBe(true);
  await finished;
  expect(kept.mayBeLost).toBe(true);
  copy.isWhole = true;
  // `mayBeLost` reads `isWhole` anew each time, so changing the copy is enough.
  expect([kept.mayBeLost, kept.isUnsaved]).toEqual([false, true]);
  copy.isWhole = false; // the disk has become full
  kept.noteSaved();
  expect(kept.mayBeLost).toBe(false);
});
