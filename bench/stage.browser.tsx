import { render } from 'preact';
import type { CallTile } from '../app/src/calls/call-tiles.ts';
import { createStageModel } from '../app/src/calls/stage/stage-model.ts';
import { Stage } from '../app/src/calls/stage/stage-view.tsx';
import { viewSettings } from '../app/src/calls/stage/view-settings.ts';
import { createDeviceStore } from '../app/src/records/stores.ts';
import { createMemoryStore } from '../lib/storage/memory-store.ts';
import '../web/styles/tokens.css';
import '../web/styles/base.css';
import '../web/styles/components.css';
import '../web/styles/calls.css';

const ACTIONS = {
  measure() {},
  scrolled() {},
  turnTo() {},
  pin() {},
  moveSelf() {},
  switchCamera: null,
  expand() {},
  marks: { on: () => [], onChange: () => () => {} },
};
const SIZE = { width: 1280, height: 640, scroll: { x: 0, y: 0 } };
/** Every time somebody else takes the stage. */
const TURN_MS = 2000;

const tile = (id: string, isSpeaking: boolean): CallTile => ({
  id,
  name: `Person ${id}`,
  isSelf: id === '0',
  isSpeaking,
  isMuted: !isSpeaking,
  isUnreached: false,
  note: null,
  photo: null,
  check: null,
  cameras: [],
  hasCamera: false,
  portrait: null,
  called: null,
});

/** A call in which one speaks after the other, with everybody in sight. Gives what draws the next one, and how long that takes. */
function openStage(count: number): () => number {
  const root = document.body.appendChild(document.createElement('section'));
  root.style.cssText = `display: grid; height: ${SIZE.height}px`;
  const model = createStageModel(viewSettings(createDeviceStore(createMemoryStore())));
  model.choose('speaker');
  let turn = 0;
  return () => {
    turn++;
    const speaker = 1 + (turn % (count - 1));
    const tiles = Array.from({ length: count }, (_, index) => tile(`${index}`, index === speaker));
    const begin = performance.now();
    const staged = model.place({ ...SIZE, people: tiles, shares: [], now: turn * TURN_MS });
    render(<Stage tiles={tiles} staged={staged} screens={[]} {...ACTIONS} />, root);
    root.getBoundingClientRect(); // places are worked out now, and not with the next picture
    const milliseconds = performance.now() - begin;
    if (staged.featured !== `${speaker}`) throw new Error('Somebody else is on the stage');
    return milliseconds;
  };
}

const stages = new Map<number, () => number>();

function redraw(count: number): number {
  const next = stages.get(count) ?? openStage(count);
  stages.set(count, next);
  return next();
}

Object.assign(globalThis, { redraw });
