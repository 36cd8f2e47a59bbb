/*
 * Tests drawings through the compositor with the companion, the notice, the question and the guide
 * replaced by stubs that write into one log. Comparing that log checks both what happened and in
 * which order. `begin` does not wait for the hints to the person, so tests that care about them
 * call `settled` before they read or clear the log.
 */
import { expect, test, vi } from 'vitest';
import type { CompositorCommand } from '../../../lib/desktop-bridge.ts';
import { createCompositorDrawing } from './compositor-drawing.ts';

const FIRST = '00000000-0000-4000-8000-000000000001';
const SECOND = '00000000-0000-4000-8000-000000000002';
const CLEAR: CompositorCommand = { op: 'clear' };

function createDrawing({ companion = true, answer = 0, start = async () => true } = {}) {
  const log: string[] = [];
  // Keeps the emit function of each start, so that a test can let a companion speak for an older
  // lease.
  const emitters: ((command: CompositorCommand) => void)[] = [];
  const call = { active: true };
  const drawing = createCompositorDrawing({
    call,
    marks: {
      start(_kind, emit) {
        emitters.push(emit);
        return start();
      },
      waitForCompanion: async () => companion,
      render: (strokes) => log.push(`render ${strokes}`) > 0,
      stop: async () => void log.push('stop'),
    },
    // The last character tells the leases apart: SECOND ends in 2, which gives 'clear for 2'.
    send: (_channel, lease, { op }) => log.push(`${op} for ${lease.at(-1)}`),
    notify: ({ title }) => log.push(title),
    ask: async ({ buttons }) => {
      log.push(buttons.join(' | '));
      return answer;
    },
    openGuide: async () => log.push('guide'),
  });
  return { drawing, call, log, emitters };
}

const trusted = () => true;
const settled = () => new Promise((resolve) => setTimeout(resolve));

test('only the newest lease draws, and only during the call', async () => {
  const { drawing, call, log, emitters } = createDrawing();
  await drawing.begin(FIRST, 'window', trusted);
  expect(await drawing.begin(SECOND, 'screen', trusted)).toBe(true);
  await settled();
  // Drops what the two starts logged about how to draw, so that only the drawing itself is
  // compared.
  log.length = 0;
  for (const emit of emitters) emit(CLEAR);
  drawing.paint(FIRST, 'old');
  drawing.paint(SECOND, 'new');
  await drawing.end(FIRST);
  expect(log.splice(0)).toEqual(['clear for 2', 'render new']);
  call.active = false;
  for (const emit of emitters) emit(CLEAR);
  drawing.paint(SECOND, 'late');
  // Ending the current lease still stops the companion after the call, whereas emitted commands
  // and strokes are dropped by then.
  await drawing.end(SECOND);
  expect(log).toEqual(['stop']);
});

test('a malformed or overtaken start gives false', async () => {
  const { drawing, call, emitters } = createDrawing();
  // One character too many, a letter outside a to f, and a value that is not text.
  for (const lease of [`${FIRST}0`, FIRST.replace('8', 'X'), 7]) {
    expect(await drawing.begin(lease, 'window', trusted)).toBe(false);
  }
  expect(await drawing.begin(FIRST, 'tab', trusted)).toBe(false);
  expect(emitters).toEqual([]);
  // Not awaited, so SECOND becomes the current lease while this start is still under way, and its
  // success no longer counts.
  const overtaken = drawing.begin(FIRST, 'window', trusted);
  expect(await drawing.begin(SECOND, 'window', trusted)).toBe(true);
  expect(await overtaken).toBe(false);
  const ended = drawing.begin(FIRST, 'window', trusted);
  call.active = false;
  expect(await ended).toBe(false);
});

test('a failed start is logged with its reason', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  const { drawing } = createDrawing({ start: () => Promise.reject(new Error('No socket')) });
  expect(await drawing.begin(FIRST, 'window', trusted)).toBe(false);
  expect(log.mock.calls).toEqual([['Drawing companion could not start:', 'No socket']]);
  log.mockRestore();
});

test('the person is told how to draw, or how to set it up', async () => {
  const choices = 'Keep sharing | Open setup instructions';
  const cases = [
    [{ companion: true }, ['Drawings on your share']],
    [{ companion: false, answer: 0 }, [choices]],
    [{ companion: false, answer: 1 }, [choices, 'guide']],
  ] as const;
  for (const [given, expected] of cases) {
    const { drawing, log } = createDrawing(given);
    await drawing.begin(FIRST, 'window', trusted);
    await settled();
    expect(log).toEqual(expected);
  }
});
