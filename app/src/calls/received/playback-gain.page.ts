import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { createPlaybackGain } from './playback-gain.ts';

test('a member who is to be louder is heard from the element until the louder sound is there', async () => {
  await userEvent.click(document.body); // before that, engines give no sound
  const source = new AudioContext();
  const [track] = new MediaStreamAudioDestinationNode(source).stream.getAudioTracks() as [MediaStreamTrack];
  const element = document.createElement('audio');
  const { promise: starts, resolve: start } = Promise.withResolvers<void>();
  const createContext = vi.fn(() => {
    const context = new AudioContext();
    const resume = context.resume.bind(context);
    context.resume = () => starts.then(resume);
    return context;
  });
  const gain = createPlaybackGain(createContext);

  gain.apply(element, track, 0.5);
  expect([element.volume, element.muted, createContext.mock.calls.length]).toEqual([0.5, false, 0]);
  gain.apply(element, track, 1.5);
  expect([element.volume, element.muted]).toEqual([1, false]);
  start();
  await expect.poll(() => element.muted).toBe(true);
  gain.apply(element, track, 0);
  expect([element.volume, element.muted]).toEqual([0, false]);
  gain.close();
  await source.close();
});
