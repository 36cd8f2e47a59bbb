/*
 * Checks where people and shared screens land on a stage of a given size, mostly by exact pixels,
 * so a changed gap, margin or rounding in the layout shows here at once. `content` fills in a
 * whole stage and each test overrides just what it is about. Most tests go through `layoutCall`;
 * the grid, the page size and the choice of mode are also asked directly, and no state passes from
 * one test to another.
 */
import { expect, test } from 'vitest';
import {
  chooseLayoutMode,
  galleryPageSize,
  layoutCall,
  layoutGrid,
  type Rect,
  type StageContent,
  type StagedPerson,
} from './layout.ts';

const person = (id: string, portrait: number | null = null): StagedPerson => ({ id, isSelf: id === 'me', portrait });
const content = (more: Partial<StageContent>): StageContent => ({
  mode: 'speaker',
  width: 1280,
  height: 640,
  people: [],
  shares: [],
  featured: null,
  selfCorner: 'bottom-right',
  stripFirst: [],
  stripSide: null,
  scroll: { x: 0, y: 0 },
  ...more,
});
const rect = (x: number, y: number, width: number, height: number) => ({ x, y, width, height });

test('the speaker is large, and the others stand beside them', () => {
  const people = ['a', 'b', 'c', 'd'].map((id) => person(id));
  const { people: places, stripSide } = layoutCall(content({ people, featured: 'a' }));
  // The margins leave 1260 by 620. A strip tile is 256 wide, so 1260 - 256 - 14 = 990 remain for
  // the large picture, and 16:9 makes it 556 high. Three tiles with two gaps take 460 of the
  // height, so the strip starts at 10 + 80 = 90.
  expect([...places]).toEqual([
    ['a', rect(10, 42, 990, 556)],
    ['b', rect(1014, 90, 256, 144)],
    ['c', rect(1014, 248, 256, 144)],
    ['d', rect(1014, 406, 256, 144)],
  ]);
  expect(stripSide).toBe('right');

  // whoever spoke last stands first, and the large picture stays in sight while the small ones are scrolled
  const scrolled = layoutCall(
    content({ people, featured: 'a', stripFirst: ['a', 'd'], scroll: { x: 0, y: 50 } }),
  ).people;
  // The scroll of 50 is added to the large picture alone: 42 + 50 = 92. `a` in `stripFirst` has no
  // effect while `a` is featured, so `d` leads the strip.
  expect([scrolled.get('a')?.y, scrolled.get('d')?.y, scrolled.get('b')?.y]).toEqual([92, 90, 248]);
});

test('the small pictures stand where the large one gets larger, and stay there unless the other side is clearly better', () => {
  const people = ['a', 'b', 'c'].map((id) => person(id));
  const sideAt = (width: number, height: number, stripSide: StageContent['stripSide'] = null) =>
    layoutCall(content({ people, width, height, stripSide })).stripSide;
  expect([sideAt(1000, 600), sideAt(1280, 640)]).toEqual(['bottom', 'right']);
  // a note below the pictures comes and goes
  const heights = [660, 604, 660];
  // At height 660 the bottom strip leaves the larger picture, at 604 the right one does, by about
  // 408,000 square pixels to 345,000. That is less than the factor of 1.3 needed to leave the
  // present side, so neither start may flip.
  expect(heights.map((height) => sideAt(1116, height, 'bottom'))).toEqual(heights.map(() => 'bottom'));
  expect(heights.map((height) => sideAt(1116, height, 'right'))).toEqual(heights.map(() => 'right'));
  // Here the other side wins by more than 1.3, so the strip does move.
  expect([sideAt(1280, 500, 'bottom'), sideAt(700, 900, 'right')]).toEqual(['right', 'bottom']);
});

test('small pictures give way until all are in sight, as long as one sees who it is', () => {
  const lastOf = (count: number, width: number, height: number) => {
    const people = Array.from({ length: count }, (_, index) => person(`${index}`));
    const shares = [{ id: 's', aspect: 16 / 9 }];
    const layout = layoutCall(content({ mode: 'share', people, shares, width, height }));
    const last = layout.people.get(`${count - 1}`) as Rect;
    // The last tile stands furthest along the strip, so if it ends inside the stage, the ones
    // before it do too.
    return [layout.stripSide, last.width, last.x + last.width <= width && last.y + last.height <= height];
  };
  const seen = [
    lastOf(3, 1000, 600),
    lastOf(5, 1000, 600),
    lastOf(5, 1280, 600),
    lastOf(3, 393, 400),
    lastOf(12, 1000, 600),
  ];
  // Five in 980 pixels get (980 - 4 * 14) / 5 = 184 each. Twelve would get 68, which is raised to
  // the least width of 96, so the last one runs out of sight and has to be scrolled to.
  expect(seen).toEqual([
    ['bottom', 206, true],
    ['bottom', 184, true],
    ['right', 186, true],
    ['bottom', 115, true],
    ['bottom', 96, false],
  ]);
});

test('with one other member, the person’s own picture floats in a corner of theirs', () => {
  const solo = (more: Partial<StageContent>) => layoutCall(content({ mode: 'solo', ...more }));
  const { people, floating, featured } = solo({ people: [person('a'), person('me')], width: 1020, height: 596 });
  // The small picture is 22% of 1000 wide and keeps 16 pixels from the edges: x = 10 + 1000 - 220
  // - 16 = 774.
  expect([floating, featured, people.get('a'), people.get('me')]).toEqual([
    'me',
    'a',
    rect(10, 10, 1000, 563 + 13),
    rect(774, 446, 220, 124),
  ]);
  // telephones: theirs decides the shape, and one's own is no higher than fits in
  const tall = solo({
    people: [person('a', 9 / 16), person('me', 0.5)],
    selfCorner: 'top-left',
    width: 620,
    height: 220,
  });
  // The small picture takes the least of three widths: 80 between the insets, 83.5 from the
  // height, and the usual minimum of 160.
  expect([tall.people.get('a'), tall.people.get('me')]).toEqual([rect(254, 10, 112, 199), rect(270, 26, 80, 160)]);
  // A stage without size must not lead to a division of zero by zero or to negative sizes.
  expect(() => solo({ people: [person('a'), person('me')], width: 0, height: 0 })).not.toThrow();
});

test('tiles are as large as they can be, and a short last row stands in the middle', () => {
  const five = layoutGrid(rect(0, 0, 620, 300), 5);
  // Three columns give the widest tiles, 197. The last two need 408 of 620, so their row starts at
  // 106.
  expect(five.map(({ x, y }) => [x, y])).toEqual([
    [0, 33],
    [211, 33],
    [422, 33],
    [106, 157],
    [317, 157],
  ]);
  expect(layoutGrid(rect(0, 0, 400, 900), 2).map(({ x }) => x)).toEqual([0, 0]);
  expect(layoutGrid(rect(0, 0, 400, 900), 0)).toEqual([]);
  // The first size has room for 7 by 7 and is capped at 9; a stage with no room still gets one per
  // page.
  expect([galleryPageSize(1280, 720), galleryPageSize(300, 200), galleryPageSize(0, 0)]).toEqual([9, 1, 1]);
});

test('a shared screen takes the stage, and several share it', () => {
  const people = [person('a'), person('me')];
  const one = layoutCall(content({ mode: 'share', people, shares: [{ id: 's', aspect: 1.6 }] }));
  // A single screen is given the whole area, whatever its aspect; only several are laid out as a
  // grid.
  expect([one.shares.get('s'), one.people.get('me')?.x, one.featured]).toEqual([rect(10, 10, 990, 620), 1014, null]);
  const shares = ['s', 't'].map((id) => ({ id, aspect: 16 / 9 }));
  const two = layoutCall(content({ mode: 'share', people, shares })).shares;
  expect([two.get('s')?.width, two.get('t')?.width]).toEqual([538, 538]);
  // beside a person each is as small as the others
  expect(layoutCall(content({ people, shares })).shares.get('t')?.width).toBe(256);
});

test('a call shows itself by what is there', () => {
  const [two, three] = [
    [person('a'), person('me')],
    [person('a'), person('b'), person('me')],
  ];
  const modes = [
    { view: 'share', people: two, hasShares: false },
    { view: 'share', people: two, hasShares: true },
    { view: 'gallery', people: two, hasShares: false },
    { view: 'speaker', people: two, hasShares: true },
    { view: 'speaker', people: [person('a'), person('b')], hasShares: false },
    { view: 'gallery', people: three, hasShares: false },
  ] as const;
  // Without a screen, `share` falls back to the gallery even for two. `solo` needs exactly two
  // people, one of them oneself, and no screen.
  expect(modes.map(chooseLayoutMode)).toEqual(['gallery', 'share', 'solo', 'speaker', 'speaker', 'gallery']);
});
