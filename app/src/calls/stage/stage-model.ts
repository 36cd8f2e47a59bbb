/*
 * Keeps the state of one call's stage and works out from it, each time `place` is called, what
 * stands where. New screens and departures first correct the view and the pin, hidden people are
 * taken out, and then the speakers settle the order, which `layoutCall` turns into rectangles. The
 * other methods only change state or settings, so their effect shows at the next `place`. Time
 * comes in with each call and must not go back; `recheckIn` tells the caller when to ask again
 * though nothing else has happened.
 */
import type { OutgoingRing } from '../ring/outgoing-ring.ts';
import { GalleryPager } from './gallery-pager.ts';
import {
  type CallView,
  CORNERS,
  type Corner,
  chooseLayoutMode,
  galleryPageSize,
  type LayoutMode,
  layoutCall,
  type StageContent,
  type StagedPerson,
  type StagedShare,
  type StageLayout,
  type StripSide,
} from './layout.ts';
import { HOLD_MS, SpeakerChooser, StripOrder } from './speaker-choice.ts';
import type { HideSetting, ViewSettings } from './view-settings.ts';

/** What there is to see, and how much room there is for it. */
export type StageNow = Pick<StageContent, 'width' | 'height' | 'scroll'> & {
  readonly people: readonly (StagedPerson & {
    readonly isSpeaking: boolean;
    readonly hasCamera: boolean;
    /** They are not on the call: it rings at theirs, or has. */
    readonly called: OutgoingRing | null;
  })[];
  readonly shares: readonly (StagedShare & { readonly isOwn: boolean })[];
  /** Milliseconds that never go back. */
  readonly now: number;
};

export type Staged = StageLayout & {
  readonly mode: LayoutMode;
  readonly view: CallView;
  readonly pinned: string | null;
  readonly selfCorner: Corner;
  readonly page: number;
  readonly pages: number;
  /** When somebody else may take a place, in milliseconds. */
  readonly recheckIn: number | null;
};

/** Who stands where on a call: by what the person has chosen, who speaks and what is shared. */
export type StageModel = {
  place(now: StageNow): Staged;
  choose(view: CallView): void;
  pin(person: string): void;
  turnTo(page: number): void;
  /** Without a corner, to the next one. */
  moveSelf(corner?: Corner): void;
  hides(what: HideSetting): boolean;
  hide(what: HideSetting, hidden: boolean): void;
};

type Arrangement = { readonly featured: string | null; readonly first: readonly string[] };

/**
 * Compares what would be seen: featured `a` with first `a, d` equals featured `a` with first `d`,
 * since the featured one has no place in the strip.
 */
const isSame = (one: Arrangement, other: Arrangement): boolean => placesOf(one) === placesOf(other);
const placesOf = ({ featured, first }: Arrangement) => [featured, ...first.filter((id) => id !== featured)].join();

export function createStageModel(settings: ViewSettings): StageModel {
  const speaker = new SpeakerChooser();
  const strip = new StripOrder();
  const pager = new GalleryPager();
  let view: CallView = settings.view.read();
  let selfCorner = settings.selfCorner.read();
  // Settings are kept as text, and anything but `'true'` counts as not hidden.
  const hidden = { hideSelf: settings.hideSelf.read() === 'true', hideNoVideo: settings.hideNoVideo.read() === 'true' };
  let pinned: string | null = null;
  let seenShares: readonly string[] = [];
  // Handed back to `layoutCall` each time, so that the strip does not swap sides over a small
  // difference.
  let stripSide: StripSide | null = null;
  let arranged: Arrangement & { readonly by: string; readonly at: number } = {
    featured: null,
    first: [],
    by: '',
    at: 0,
  };

  function followShares(shares: StageNow['shares']): void {
    // Only an unseen screen of somebody else switches the view, so a person who then chooses
    // another view is left there.
    if (shares.some(({ id, isOwn }) => !isOwn && !seenShares.includes(id))) view = 'share';
    // `choose` does not store `share`, so the stored view is one to go back to.
    if (shares.length === 0 && view === 'share') view = settings.view.read();
    seenShares = shares.map(({ id }) => id);
  }

  function inSight({ people, shares }: StageNow): StageNow['people'] {
    const chosen = people.filter(
      ({ isSelf, hasCamera, called }) => !(isSelf && hidden.hideSelf) && !(!hasCamera && !called && hidden.hideNoVideo),
    );
    // If hiding would leave the stage with neither people nor screens, everybody is shown after
    // all.
    return chosen.length + shares.length > 0 ? chosen : people;
  }

  /**
   * The large picture and the small ones change places together. Each for itself would move somebody twice: first to the front
   * of the small ones, and a moment later out of them.
   */
  function arrange(people: StageNow['people'], speaking: ReadonlySet<string>, now: number) {
    // One's own voice does not make one's own picture large.
    const others = people.filter(({ isSelf }) => !isSelf).map(({ id }) => id);
    // A pinned person may be on the call but hidden. The pin then has no effect here, yet is kept
    // for when they can be seen again.
    const pin = people.some(({ id }) => id === pinned) ? pinned : null;
    const { current, recheckIn: speakerIn } = speaker.update(speaking, others, now);
    const { first, recheckIn: stripIn } = strip.update(speaking, pin, now);
    const next = { featured: pin ?? current, first };
    // whoever comes, goes or is chosen moves everybody at once
    const by = [view, pin, ...people.map(({ id }) => id)].join();
    // Among the same people, a new order waits until the last one has stood for `HOLD_MS`.
    // Arranged at 1000 and changed at 1800, it has 1000 + 1500 - 1800 = 700 ms left.
    const left = arranged.by === by && !isSame(arranged, next) ? arranged.at + HOLD_MS - now : 0;
    // A new order is taken at once when `by` differs; otherwise the time must be up. An order that
    // stays the same does not restart the clock.
    if (arranged.by !== by || (left <= 0 && !isSame(arranged, next))) arranged = { ...next, by, at: now };
    // The soonest wait counts, as any of the three can bring a change.
    const waits = [speakerIn, stripIn, left > 0 ? left : null].filter((wait) => wait !== null);
    return { ...arranged, recheckIn: waits.length > 0 ? Math.min(...waits) : null };
  }

  return {
    place(call) {
      const { width, height, scroll, shares, now } = call;
      followShares(shares);
      // This looks at everybody on the call, not just those in sight, so hiding somebody does not
      // unpin them.
      if (!call.people.some(({ id }) => id === pinned)) pinned = null;
      const people = inSight(call);
      const speaking = new Set(call.people.filter(({ isSpeaking }) => isSpeaking).map(({ id }) => id));
      const { featured, first, recheckIn } = arrange(people, speaking, now);
      const mode = chooseLayoutMode({ view, people, hasShares: shares.length > 0 });
      const content = { mode, width, height, scroll, featured, selfCorner, stripFirst: first, stripSide };
      if (mode === 'gallery') {
        // Has to come before `isOnPage` is used, which reads the page that this call may move.
        // People and screens fill the pages as one list.
        pager.update(
          [...people, ...shares].map(({ id }) => id),
          galleryPageSize(width, height),
        );
      }
      const isOnPage = ({ id }: { readonly id: string }) => mode !== 'gallery' || pager.visible.includes(id);
      const layout = layoutCall({ ...content, people: people.filter(isOnPage), shares: shares.filter(isOnPage) });
      // A gallery has no strip and answers null; the last side is remembered for when the strip
      // returns.
      stripSide = layout.stripSide ?? stripSide;
      const pages = mode === 'gallery' ? pager.pages : 1;
      return { ...layout, mode, view, pinned, selfCorner, page: pager.page, pages, recheckIn };
    },
    choose(next) {
      view = next;
      if (next !== 'share') settings.view.keep(next);
    },
    pin(person) {
      pinned = pinned === person ? null : person;
      // A gallery has no large place for the pinned person. This switch is not stored, so the
      // person's own choice stays for the next call.
      if (pinned !== null && view === 'gallery') view = 'speaker';
    },
    turnTo: (page) => pager.go(page),
    // After the last corner, index 3, (3 + 1) % 4 leads back to the first.
    moveSelf(corner = CORNERS[(CORNERS.indexOf(selfCorner) + 1) % CORNERS.length] as Corner) {
      selfCorner = corner;
      settings.selfCorner.keep(corner);
    },
    hides: (what) => hidden[what],
    hide(what, isHidden) {
      hidden[what] = isHidden;
      settings[what].keep(isHidden ? 'true' : 'false');
    },
  };
}
