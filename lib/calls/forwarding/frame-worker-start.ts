import { protectFrames } from './frame-worker.ts';

type TransformEvent = Event & {
  readonly transformer: {
    readonly readable: ReadableStream;
    readonly writable: WritableStream;
    readonly options: unknown;
  };
};

self.addEventListener('rtctransform', (event) => {
  const { transformer } = event as TransformEvent;
  void protectFrames(transformer, transformer.options as Parameters<typeof protectFrames>[1]);
});
