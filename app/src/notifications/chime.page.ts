import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { systemClock } from '../../../lib/flow/clock.ts';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { createChime } from './chime.ts';

test('what the engine kept back is not heard all at once at the first press', async () => {
  const clock = createFakeClock();
  const context = new OfflineAudioContext(1, 44_100, 44_100);
  const start = vi.spyOn(OscillatorNode.prototype, 'start');
  const state = vi.spyOn(context, 'state', 'get').mockReturnValue('suspended');
  let press = () => {};
  const pressed = new Promise<void>((resolve) => {
    press = resolve;
  });
  vi.spyOn(context, 'resume').mockReturnValue(pressed);
  vi.spyOn(context, 'suspend').mockResolvedValue();
  const { ring } = createChime({ clock, createContext: () => context as unknown as AudioContext });
  const early = [ring()];
  await clock.pass(3000);
  early.push(ring());
  await clock.pass(3000);
  state.mockReturnValue('running');
  press();
  await Promise.all(early);
  expect(start).not.toHaveBeenCalled();
  await ring();
  expect(start).toHaveBeenCalledTimes(2);
  vi.restoreAllMocks();
});

test('the chime can be heard, not too often, and whenever the person asks for it', async () => {
  const clock = createFakeClock();
  // in a second of sound that nobody has to listen to
  const context = new OfflineAudioContext(1, 44_100, 44_100);
  const start = vi.spyOn(OscillatorNode.prototype, 'start');
  const state = vi.spyOn(context, 'state', 'get').mockReturnValue('running');
  const { play } = createChime({ clock, createContext: () => context as unknown as AudioContext });
  const chimes = () => start.mock.calls.length / 3;
  await play();
  await clock.pass(4999);
  await play();
  expect(chimes()).toBe(1);
  await play(true);
  await clock.pass(5000);
  await play();
  expect(chimes()).toBe(3);
  state.mockRestore();
  const sound = (await context.startRendering()).getChannelData(0);
  const loudest = sound.reduce((most, each) => Math.max(most, Math.abs(each)), 0);
  expect(loudest).toBeGreaterThan(0.1);
  expect(loudest).toBeLessThan(1);
});

test('the engine rests after the first press and after each sound, and is there for the next', async () => {
  const context = new AudioContext();
  const { unlock, ring } = createChime({ clock: systemClock, createContext: () => context });
  await userEvent.click(document.body);
  unlock();
  await expect.poll(() => context.state).toBe('suspended');
  await ring();
  expect(context.state).toBe('running');
  await expect.poll(() => context.state).toBe('suspended');
});
