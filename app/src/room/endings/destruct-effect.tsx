import { render } from 'preact';
import type { Clock } from '../../../../lib/flow/clock.ts';

const SHOWN_MS = 3200;
/** Each goes on where the eye expects a gap: they never form lines. */
const GOLDEN_ANGLE = 137.508;
const PARTICLES = Array.from({ length: 32 }, (_, index) => ({
  '--angle': `${index * GOLDEN_ANGLE}deg`,
  '--distance': `${70 + (index % 5) * 24}px`,
  '--delay': `${(index % 4) * 35}ms`,
}));

/** Nothing is left of a room that was on screen here. */
export function showDestructEffect(document: Document, clock: Clock): void {
  document.getElementById('destructEffect')?.remove();
  const element = document.createElement('div');
  element.id = 'destructEffect';
  element.role = 'status';
  document.body.append(element);
  render(<DestructEffect />, element);
  clock.later(() => element.remove(), SHOWN_MS);
}

const DestructEffect = () => (
  <>
    <div id="destructArt" aria-hidden="true">
      <span class="destructRing" />
      {PARTICLES.map((style) => (
        <span key={style['--angle']} class="destructSpark" style={style} />
      ))}
    </div>
    <p id="destructWords">
      <strong>Room self-destructed</strong>
      <span>The room is gone from this device</span>
    </p>
  </>
);
