/*
 * Runs in the worker and passes each stream that the engine attaches to `protectFrames`, all with
 * one memory of repeats, which therefore spans receivers.
 */
import { createFrameRepeats } from './frame-repeats.ts';
import { protectFrames } from './frame-worker.ts';

type TransformEvent = Event & {
  readonly transformer: {
    readonly readable: ReadableStream;
    readonly writable: WritableStream;
    readonly options: unknown;
  };
};

const repeats = createFrameRepeats();

self.addEventListener('rtctransform', (event) => {
  const { transformer } = event as TransformEvent;
  void protectFrames(transformer, transformer.options as Parameters<typeof protectFrames>[1], repeats);
});
