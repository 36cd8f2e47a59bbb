import { expect, test } from 'vitest';
import { createKeptRecording } from './kept-recording.ts';

const file = (text: string) => new File([text], 'call.webm');

test('a recording is kept until the person discards it, and goes with its room', async () => {
  const kept = createKeptRecording();
  const finished = kept.finish('choir', Promise.resolve(file('one')));
  expect([kept.isFinishing, kept.isUnsaved]).toEqual([true, true]);
  expect(await finished).toBe(kept.current?.file);
  kept.noteSaved();
  expect([kept.isFinishing, kept.isUnsaved]).toEqual([false, false]);

  expect(await kept.finish('choir', Promise.resolve(file('')))).toBeNull();
  expect(kept.current?.file.size).toBe(3);
  kept.forgetRoom('garden');
  expect(kept.current).not.toBeNull();
  kept.forgetRoom('choir');
  expect(kept.current).toBeNull();

  const late = kept.finish('choir', Promise.resolve(file('two')));
  kept.forgetRoom('choir');
  expect([await late, kept.current]).toEqual([null, null]);
});
