import { render } from 'preact';
import { beforeEach, expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import '../../../../web/styles/tokens.css';
import '../../../../web/styles/base.css';
import '../../../../web/styles/components.css';
import '../../../../web/styles/details.css';
import '../../../../web/styles/calls.css';
import { createMemoryStore } from '../../../../lib/storage/memory-store.ts';
import type { CheckChip } from '../../people/check-chip.tsx';
import { createDeviceStore } from '../../records/stores.ts';
import type { CallTile, SharedScreen } from '../call-tiles.ts';
import type { CallPicture } from '../received/call-pictures.ts';
import { createStageModel } from './stage-model.ts';
import { Stage } from './stage-view.tsx';
import { viewSettings } from './view-settings.ts';

const NO_MARKS = { on: () => [], onChange: () => () => {} };
const SIZE = { width: 800, height: 600 };

function picture(id: string, role: CallPicture['role'] = 'camera'): CallPicture {
  const canvas = document.createElement('canvas');
  canvas.getContext('2d')?.fillRect(0, 0, 100, 100);
  const video = document.createElement('video');
  video.muted = true;
  video.srcObject = canvas.captureStream(30);
  return { id: `${id}|${role}`, participant: id, device: id, role, isOwn: id === 'me', video };
}

const tile = (id: string): CallTile => ({
  id,
  name: id,
  isSelf: id === 'me',
  isSpeaking: false,
  isMuted: false,
  isUnreached: false,
  note: null,
  photo: null,
  check: null,
  cameras: [picture(id)],
  hasCamera: true,
  portrait: null,
  called: null,
});

/** Somebody's stage, on which everything can be pressed. `first` tells more of the first person. */
function open(people: readonly string[], screens: readonly SharedScreen[] = [], first: Partial<CallTile> = {}) {
  const root = document.querySelector('main') as HTMLElement;
  const model = createStageModel(viewSettings(createDeviceStore(createMemoryStore())));
  const tiles = people.map((id, index) => ({ ...tile(id), ...(index === 0 && first) }));
  const act =
    <Value,>(run: (value: Value) => void) =>
    (value: Value) => {
      run(value);
      draw();
    };
  function draw(): void {
    const now = { ...SIZE, scroll: { x: 0, y: 0 }, people: tiles, shares: screens, now: 0 };
    render(
      <Stage
        tiles={tiles}
        screens={screens}
        staged={model.place(now)}
        measure={() => {}}
        scrolled={() => {}}
        expand={() => {}}
        marks={NO_MARKS}
        switchCamera={null}
        turnTo={act(model.turnTo)}
        pin={act(model.pin)}
        moveSelf={act(model.moveSelf)}
      />,
      root,
    );
  }
  draw();
  return { ...model, draw };
}

const find = (selector: string) => document.querySelector<HTMLElement>(selector) as HTMLElement;
const namesSeen = () => [...document.querySelectorAll('.participant .name')].map(({ textContent }) => textContent);

beforeEach(async () => {
  document.documentElement.dataset.textSize = 'standard';
  await page.viewport(900, 640);
  const root = document.createElement('main');
  Object.assign(root.style, { width: `${SIZE.width}px`, height: `${SIZE.height}px` });
  root.id = 'whoIsHere';
  root.className = 'in-call';
  document.body.replaceChildren(root);
});

test('a pinned member comes to the front, and no picture stops for it', async () => {
  open(['ann', 'ben', 'me']);
  const video = find('[data-participant="ben"] video') as HTMLVideoElement;
  await expect.poll(() => video.paused).toBe(false);
  let stops = 0;
  video.addEventListener('pause', () => stops++);
  await userEvent.click(find('[aria-label="Pin ben"]'));
  expect(find('[data-featured]').dataset.participant).toBe('ben');
  await userEvent.click(find('[aria-label="Unpin ben"]'));
  expect(find('[data-featured]').dataset.participant).toBe('ann');
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect([find('[data-participant="ben"] video') === video, stops]).toEqual([true, 0]);
});

test('a large gallery is turned by buttons and keys', async () => {
  open([...Array.from({ length: 11 }, (_, index) => `person ${index}`), 'me']);
  expect(namesSeen()).toHaveLength(9);
  await userEvent.click(find('[aria-label="Next gallery page"]'));
  expect([namesSeen(), find('#galleryPager').textContent]).toEqual([
    ['person 9', 'person 10', 'You'],
    expect.stringContaining('Page 2 of 2'),
  ]);
  find('[aria-label="Previous gallery page"]').focus();
  await userEvent.keyboard('{Home}');
  expect(namesSeen()[0]).toBe('person 0');
});

test('the person pulls their own picture into another corner', async () => {
  open(['ann', 'me']);
  const place = () => find('[data-floating]').getBoundingClientRect();
  const before = place();
  await userEvent.dragAndDrop(find('[data-floating]'), find('[data-participant="ann"]'), {
    targetPosition: { x: 60, y: 60 },
  });
  await expect.poll(() => place().left).toBeLessThan(before.left);
  expect(place().top).toBeLessThan(before.top);
  expect(find('[data-floating]').style.translate).toBe('');
});

test('the name of a shared screen stands above it', async () => {
  const screen = picture('ann', 'screen');
  open(
    ['ann', 'me'],
    [{ id: screen.id, name: 'Ann', isOwn: false, isMirror: false, shareId: 'x', aspect: 16 / 9, picture: screen }],
  );
  const [name, video] = ['h3', 'video'].map((each) => find(`.shared-screen ${each}`).getBoundingClientRect());
  expect(name?.bottom).toBeLessThanOrEqual(video?.top ?? 0);
});

test('beside a shared screen, each keeps their name, whatever is said of their key', () => {
  const screen = picture('ann', 'screen');
  const check: CheckChip = { status: 'key-changed', label: 'key changed', title: '', isQuiet: false, compare: null };
  open(
    ['ann', 'me'],
    [{ id: screen.id, name: 'Ann', isOwn: false, isMirror: false, shareId: 'x', aspect: 16 / 9, picture: screen }],
    { check },
  );
  const [tile, name, chip] = ['', ' .name', ' .verifyChip'].map((each) =>
    find(`[data-participant="ann"]${each}`).getBoundingClientRect(),
  ) as [DOMRect, DOMRect, DOMRect];
  expect(name.width).toBeGreaterThan(15);
  expect([chip.right <= tile.right, chip.top >= tile.top, chip.bottom <= name.top]).toEqual([true, true, true]);
});

test('nothing lies over a screen that would show itself', () => {
  const screen = picture('me', 'screen');
  open(
    ['ann', 'me'],
    [{ id: screen.id, name: 'You', isOwn: true, isMirror: true, shareId: 'x', aspect: 16 / 9, picture: screen }],
  );
  expect([...find('.shared-picture').children].map(({ textContent }) => textContent)).toEqual([
    'Preview paused while sharing',
  ]);
});

test('the round of a member whose name is not theirs alone has the first letters of the name, and none of the key', () => {
  const noCamera = { cameras: [], hasCamera: false };
  const roundOf = (name: string) => {
    open(['ann', 'me'], [], { name, ...noCamera });
    return find('[data-participant="ann"] .avatar').textContent;
  };
  expect(['Mira (npub183e2m…rcm2)', 'Mira Lind (npub183e2m…rcm2)', 'Mira Lind'].map(roundOf)).toEqual([
    'M',
    'ML',
    'ML',
  ]);
});

test('the name of a member who is being called says that they have not come yet', () => {
  open(['ann', 'me'], [], { called: 'ringing', cameras: [], hasCamera: false });
  expect(find('.called h3').textContent).toBe('Calling ann…');
});
