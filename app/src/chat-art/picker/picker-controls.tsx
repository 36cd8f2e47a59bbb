/*
 * Draws the controls that narrow down what the picker offers: tabs, emoji collections, and filters
 * for category and hand colour. They hold no state; the current choice comes in as props and a new
 * one goes out through a callback, after which the parent draws them again. Which filters appear
 * depends on the collection, by way of the two tables above `Filters`.
 */
import { FAMILIAR_EMOJI } from '../../../../lib/emoji/familiar-emoji.ts';
import type { EmojiCollection, EmojiSearch } from './emoji-choices.ts';
import { GUESSED_CATEGORIES } from './guess-category.ts';
import { PICKER_TABS, type PickerTab } from './picker-words.ts';

/**
 * The order of the keys is the order on screen, and the arrow keys count places in it.
 */
const TABS = Object.keys(PICKER_TABS) as readonly PickerTab[];

type TabsProps = { readonly tab: PickerTab; select(tab: PickerTab): void };

/** They are the picker's title as well. */
export function Tabs({ tab: selected, select }: TabsProps) {
  // One listener on the list serves all its tabs. Just the selected tab can be reached with the
  // Tab key, so the arrows have to move both selection and focus.
  const onKeyDown = (event: KeyboardEvent & { readonly currentTarget: HTMLElement }) => {
    const next = tabAfter(event.key, TABS.indexOf(selected));
    // Other keys keep what the browser does with them, Tab among them.
    if (next === null) return;
    event.preventDefault();
    // `tabAfter` stays within the list, so the cast holds.
    select(TABS.at(next) as PickerTab);
    // Relies on the list having the tab buttons as its direct children, in the order of `TABS`;
    // another element among them would shift the focus.
    (event.currentTarget.children.item(next) as HTMLElement).focus();
  };
  return (
    <div class="picker-tabs" role="tablist" aria-label="Message artwork" onKeyDown={onKeyDown}>
      {TABS.map((tab) => (
        <button
          key={tab}
          type="button"
          role="tab"
          tabIndex={tab === selected ? 0 : -1}
          aria-selected={tab === selected}
          onClick={() => select(tab)}
        >
          {PICKER_TABS[tab].name}
        </button>
      ))}
    </div>
  );
}

/**
 * The place to go to, or null for a key that moves nothing.
 */
function tabAfter(key: string, from: number): number | null {
  const { length } = TABS;
  // The arrows wrap round. With three tabs, left from 0 gives (0 + 3 - 1) % 3 = 2, and right from
  // 2 gives 3 % 3 = 0. Adding `length` first keeps the left side from going negative.
  const places = new Map([
    ['ArrowLeft', (from + length - 1) % length],
    ['ArrowRight', (from + 1) % length],
    ['Home', 0],
    ['End', length - 1],
  ]);
  // `??` and not `||`, since place 0 is a valid answer.
  return places.get(key) ?? null;
}

const COLLECTIONS: Readonly<Record<EmojiCollection, string>> = {
  familiar: 'Familiar',
  recents: 'Recents',
  tavrick: 'Tavrick',
  characters: 'Characters',
  more: 'More emoji',
};

type CollectionsProps = { readonly chosen: EmojiCollection; choose(collection: EmojiCollection): void };

export const Collections = ({ chosen, choose }: CollectionsProps) => (
  <fieldset class="collections" aria-label="Emoji collections">
    {(Object.keys(COLLECTIONS) as readonly EmojiCollection[]).map((collection) => (
      <button key={collection} type="button" aria-pressed={collection === chosen} onClick={() => choose(collection)}>
        {COLLECTIONS[collection]}
      </button>
    ))}
  </fieldset>
);

/**
 * The set drops repeats and keeps the order in which the categories first occur.
 */
const familiarCategories = new Set(FAMILIAR_EMOJI.map(({ category }) => category));
const CATEGORIES: Partial<Readonly<Record<EmojiCollection, readonly string[]>>> = {
  familiar: [...familiarCategories].filter((category) => category !== 'tavrick'),
  more: GUESSED_CATEGORIES,
};
/** The tone of each is its place. */
const HAND_COLOURS = ['Yellow', 'Light', 'Medium-light', 'Medium', 'Medium-dark', 'Dark'];
/**
 * Collections for which no hand colour is offered.
 */
const WITHOUT_HANDS: readonly EmojiCollection[] = ['tavrick', 'characters'];

type FiltersProps = {
  readonly search: EmojiSearch;
  chooseCategory(category: string): void;
  chooseTone(tone: number): void;
};

export function Filters({ search, chooseCategory, chooseTone }: FiltersProps) {
  const { collection, category, tone } = search;
  const categories = CATEGORIES[collection];
  const hasHands = !WITHOUT_HANDS.includes(collection);
  // 'recents' has hand colours but no categories; 'tavrick' and 'characters' have neither, so no
  // empty row is drawn for them.
  if (!categories && !hasHands) return null;
  return (
    <div class="filters">
      {categories && (
        <select
          key={collection}
          aria-label="Emoji category"
          value={category}
          onChange={({ currentTarget }) => chooseCategory(currentTarget.value)}
        >
          <option value="">All categories</option>
          {categories.map((each) => (
            <option key={each}>{each}</option>
          ))}
        </select>
      )}
      {hasHands && (
        <label>
          Hand colour
          <select value={tone} onChange={({ currentTarget }) => chooseTone(Number(currentTarget.value))}>
            {HAND_COLOURS.map((name, value) => (
              <option key={name} value={value}>
                {name}
              </option>
            ))}
          </select>
        </label>
      )}
    </div>
  );
}
