import * as Y from 'yjs';

/** The bare library on another thread. */
addEventListener('message', ({ data }: MessageEvent<Uint8Array>) => {
  Y.applyUpdate(new Y.Doc(), data);
  postMessage('applied');
});
