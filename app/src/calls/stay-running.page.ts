import { afterEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { createLife } from '../../../lib/flow/life.ts';
import { stayRunning } from './stay-running.ts';

/** What Chromium takes for silence, in decibels. */
const SILENCE = -72;

const opened: Loudspeaker[] = [];
class Loudspeaker extends AudioContext {
  readonly heard = this.createAnalyser();
  constructor() {
    super();
    opened.push(this);
  }
  override get destination() {
    return this.heard as unknown as AudioDestinationNode;
  }
  get decibels() {
    const samples = new Float32Array(this.heard.fftSize);
    this.heard.getFloatTimeDomainData(samples);
    return 20 * Math.log10(Math.hypot(...samples) / Math.sqrt(samples.length));
  }
}

function callOn(pointer: 'coarse' | 'fine') {
  const life = createLife();
  const matchMedia = (query: string) => ({ matches: query === `(pointer: ${pointer})` }) as MediaQueryList;
  stayRunning(life, { document, matchMedia }, () => new Loudspeaker());
  return life;
}

function show(state: DocumentVisibilityState): void {
  vi.spyOn(document, 'visibilityState', 'get').mockReturnValue(state);
  document.dispatchEvent(new Event('visibilitychange'));
}

afterEach(() => {
  vi.restoreAllMocks();
  opened.length = 0;
});

test('a phone on a call is not silent to the engine while its page is out of sight, nor loud enough to be heard', async () => {
  // the engine gives out no sound before the person has pressed something, as they do to join a call
  await userEvent.click(document.body);
  const life = callOn('coarse');
  expect(opened).toEqual([]);
  show('hidden');
  await expect.poll(() => opened[0]?.decibels).toBeGreaterThan(SILENCE + 6);
  expect(opened[0]?.decibels).toBeLessThan(-50);
  show('visible');
  show('hidden');
  await life.close();
  show('hidden');
  await expect.poll(() => opened.map(({ state }) => state)).toEqual(['closed', 'closed']);
});

test('a computer on a call makes no such sound', async () => {
  const life = callOn('fine');
  show('hidden');
  expect(opened).toEqual([]);
  await life.close();
});
