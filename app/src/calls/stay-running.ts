import type { Life } from '../../../lib/flow/life.ts';

/** 60 decibels below full. Chromium takes anything below 72 for silence, and an offset has no tone that a person could hear. */
const UNHEARD = 0.001;

/**
 * Keeps the call of a person who looks at something else on their phone. Chromium stops a page there that has been out of sight and
 * silent for a minute, such as while all others are muted. Its person then hears no other member, and newcomers cannot reach them.
 */
export function stayRunning(
  life: Life,
  window: Pick<Window, 'document' | 'matchMedia'>,
  // it takes less of the processor when the engine may prepare long pieces
  createContext = () => new AudioContext({ latencyHint: 'playback' }),
): void {
  const { document } = window;
  // Only Chromium has this event. A phone that asks for a page’s wide layout calls itself a computer, but still has a coarse pointer.
  if (!('onfreeze' in document) || !window.matchMedia('(pointer: coarse)').matches) return;
  let context: AudioContext | null = null;
  function follow(): void {
    void context?.close();
    context = document.visibilityState === 'hidden' ? createContext() : null;
    if (context) playUnheard(context);
  }
  document.addEventListener('visibilitychange', follow, { signal: life.signal });
  follow();
  life.onClose(() => context?.close());
}

function playUnheard(context: AudioContext): void {
  const source = new ConstantSourceNode(context, { offset: UNHEARD });
  source.connect(context.destination);
  source.start();
}
