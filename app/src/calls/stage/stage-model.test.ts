/*
 * Runs the stage model over made-up calls, with the clock handed in as a number, so nothing here
 * really waits. `call` describes one moment of a call and `open` makes a model over a store in
 * memory; passing the same store twice stands for a later call on the same device. The last two
 * tests take the gallery's pager and the line of speakers by themselves.
 */
import { expect, test } from 'vitest';
import { createMemoryStore } from '../../../../lib/storage/memory-store.ts';
import { createDeviceStore } from '../../records/stores.ts';
import { GalleryPager } from './gallery-pager.ts';
import { createSpeakingLine } from './speaking-line.ts';
import { createStageModel, type StageNow } from './stage-model.ts';
import { viewSettings } from './view-settings.ts';

type Call = {
  readonly people?: readonly string[];
  readonly speaking?: string;
  readonly shares?: string;
  readonly now?: number;
};

/** `me` comes last. Whoever has a name in capitals has no camera. */
function call({ people = ['a', 'b', 'c', 'me'], speaking = '', shares = '', now = 0 }: Call = {}): StageNow {
  return {
    width: 1280,
    height: 640,
    scroll: { x: 0, y: 0 },
    now,
    people: people.map((id) => ({
      id,
      isSelf: id === 'me',
      portrait: null,
      isSpeaking: speaking.includes(id),
      hasCamera: id === id.toLowerCase(),
      called: null,
    })),
    shares: [...shares].map((id) => ({ id, aspect: 16 / 9, isOwn: id === 'o' })),
  };
}

const open = (store = createDeviceStore(createMemoryStore())) => createStageModel(viewSettings(store));

test('a member’s new screen is shown once; then the person decides', () => {
  const stage = open();
  const modeWith = (shares: string) => stage.place(call({ shares })).mode;
  // One's own screen `o` leaves the view alone; `s`, from somebody else, switches it.
  expect(['o', 'os'].map(modeWith)).toEqual(['gallery', 'share']);
  stage.choose('gallery');
  // `s` has been seen and does not undo the choice, but `t` is new. When all screens end, the
  // stored view returns.
  expect(['os', 'ost', ''].map(modeWith)).toEqual(['gallery', 'share', 'gallery']);
});

test('a pinned member is large until they leave', () => {
  const stage = open();
  stage.pin('c');
  expect(stage.place(call({ speaking: 'a' }))).toMatchObject({ mode: 'speaker', featured: 'c', pinned: 'c' });
  // A change in who is present is applied at once, only 10 ms after the last arrangement.
  expect(stage.place(call({ people: ['a', 'b', 'me'], now: 10 }))).toMatchObject({ featured: 'a', pinned: null });
  stage.pin('b');
  stage.pin('b');
  // Pinning the same person twice takes the pin off again.
  expect(stage.place(call({ now: 20 })).pinned).toBeNull();
});

test('the choice to hide pictures holds on the next call, and never hides all of them', () => {
  const store = createDeviceStore(createMemoryStore());
  const stage = open(store);
  expect(stage.place(call({ people: ['a', 'me'] })).mode).toBe('solo');
  stage.hide('hideSelf', true);
  stage.hide('hideNoVideo', true);
  stage.choose('speaker');
  stage.moveSelf();
  const next = open(store);
  const { people, selfCorner } = next.place(call({ people: ['a', 'B', 'me'] }));
  // `B` has no camera and `me` is hidden, so `a` alone remains.
  expect([next.hides('hideSelf'), selfCorner, [...people.keys()]]).toEqual([true, 'bottom-left', ['a']]);
  // With oneself hidden just one person is left to place, so this is not `solo`.
  expect(next.place(call({ people: ['a', 'me'] })).mode).toBe('speaker');
  // Both would be hidden here, and then the model shows everybody.
  expect([...next.place(call({ people: ['B', 'me'] })).people.keys()]).toEqual(['B', 'me']);
});

test('in a call of 25, no member changes places more than once in a second and a half, whatever they say', () => {
  const people = [...Array.from({ length: 24 }, (_, index) => String.fromCharCode(97 + index)), 'me'];
  const stage = open();
  stage.choose('speaker');
  const moved = new Map<string, number>();
  let before = stage.place(call({ people })).people;
  let changes = 0;
  // two who interrupt each other, each with a rhythm of their own
  for (let now = 50; now < 60_000; now += 50) {
    // `p` speaks 1700 of each 2900 ms and `t` 1900 of each 3700, so both last beyond the hold of
    // 1500 and their turns overlap in shifting ways.
    const speaking = `${now % 2900 < 1700 ? 'p' : ''}${(now + 700) % 3700 < 1900 ? 't' : ''}`;
    const { people: places } = stage.place(call({ people, speaking, now }));
    for (const [id, place] of places) {
      // Each layout makes new rectangles, so they are compared by content.
      if (JSON.stringify(place) === JSON.stringify(before.get(id))) continue;
      expect(now - (moved.get(id) ?? Number.NEGATIVE_INFINITY), `${id} at ${now}`).toBeGreaterThanOrEqual(1500);
      moved.set(id, now);
      changes++;
    }
    before = places;
  }
  // Without any moves the loop above would pass while proving nothing.
  expect(changes).toBeGreaterThan(10);
});

test('a page of the gallery keeps in sight what was looked at', () => {
  const pager = new GalleryPager();
  pager.update([...'abcdefghij'], 9);
  expect([pager.pages, pager.visible.join('')]).toEqual([2, 'abcdefghi']);
  pager.go(5);
  expect([pager.page, pager.visible.join('')]).toEqual([1, 'j']);
  // smaller pages, somebody new among the first, and some who have gone
  pager.update([...'xacdefghij'], 4);
  // `b` has gone and `x` joins at the end: `acdefghijx`. `j` is at index 8, which is page 2 when
  // four fit.
  expect([pager.page, pager.visible.join('')]).toEqual([2, 'jx']);
  pager.update([...'ac'], 4);
  // Nobody who was in sight is left, so the page number is kept and then limited to the last page
  // there is.
  expect([pager.page, pager.visible.join('')]).toEqual([0, 'ac']);
});

test('a name can be read for a second after the last word', () => {
  const line = createSpeakingLine();
  const at = (now: number, speaking: string) =>
    line(
      ['Ann', 'Ben'].map((name) => ({ id: name, name, isSpeaking: speaking.includes(name) })),
      now,
    );
  expect(at(0, 'Ben')).toEqual({ text: 'Speaking: Ben', recheckIn: 1000 });
  expect(at(600, 'Ann').text).toBe('Speaking: Ben, Ann');
  // Ben's name runs out at 1000 and Ann's at 1600. A name is dropped at the very millisecond its
  // time is up.
  expect([at(999, '').recheckIn, at(1000, '').text, at(1600, '').text]).toEqual([1, 'Speaking: Ann', '']);
});
