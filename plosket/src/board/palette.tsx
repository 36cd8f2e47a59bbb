/*
 * Opens a search sheet that finds cards, boards and actions as the person types, and runs the one
 * they pick. The query and the chosen place belong to one call of openCommandPalette and are gone
 * with it. Each letter stores the query, searches the lists again and goes back to the first row;
 * a change reported by the caller searches again as well. Arrow keys move the chosen place while
 * the focus stays in the field, and Enter or a click closes the sheet before the item runs.
 */
import type { Paper } from '../../../lib/board/view.ts';
import { openSheet } from '../../../lib/ui/sheet.ts';
import { hasDialog } from '../appearance/shortcuts.ts';
import { matchesQuery } from '../words/search.ts';
import { startOf } from '../words/start-of.ts';

export type PaletteItem = {
  readonly id: string;
  readonly title: string;
  /**
   * Searched together with the title, and drawn in the row only when it is not empty.
   */
  readonly context?: string;
  /** Further text by which the line is found. */
  readonly searchText?: string;
  readonly paper?: Paper;
  run(): void;
};

export type PaletteInput = {
  /** Asked with each letter: boards change meanwhile. */
  cards(): readonly PaletteItem[];
  boards?(): readonly PaletteItem[];
  actions(): readonly PaletteItem[];
  /** What can be made of words that name no card. */
  add?(query: string): PaletteItem | null;
  /** Cards of other boards come while the search is open. */
  onChange?(listener: () => void): () => void;
  /** The search closes with this. */
  readonly life: { readonly signal: AbortSignal };
};

type Group = { readonly name: string; readonly items: readonly PaletteItem[] };

const LABEL = 'Search cards, boards and actions';

/** The types of the engine's own lists do not know of others. */
const COMBOBOX = { type: 'search', role: 'combobox', 'aria-expanded': 'true' } as object;

/**
 * Ties three places together: the id of a row, the aria-activedescendant of the field and the row
 * to scroll to. All of them have to count the rows alike.
 */
const optionId = (index: number) => `palette-option-${index}`;

/** Opens the field from which all places and actions can be reached. */
export function openCommandPalette(document: Document, input: PaletteInput): void {
  const { cards, boards, actions, add, onChange, life } = input;
  if (hasDialog(document)) return;
  let query = '';
  // Counts through the rows of all groups as one list, from 0, and not within a group.
  let chosen = 0;

  function find(): { readonly groups: readonly Group[]; readonly status: string } {
    const matching = (items: readonly PaletteItem[]) =>
      items.filter(({ title, context = '', searchText = '' }) =>
        matchesQuery(`${title} ${context} ${searchText}`, query),
      );
    const found = matching(cards());
    const isAsked = query.trim() !== '';
    // Something new is offered only when no card matches; matching boards or actions do not
    // prevent it. It gets the trimmed words, so “ Soup ” is passed on as “Soup”.
    const added = isAsked && found.length === 0 ? add?.(query.trim()) : null;
    // The added item is not matched against the query, as its title need not contain the words.
    // Groups without items are dropped, so that no heading stands alone.
    const groups = [
      { name: 'Cards', items: found },
      { name: 'Boards', items: matching(boards?.() ?? []) },
      { name: 'Actions', items: [...matching(actions()), ...(added ? [added] : [])] },
    ].filter(({ items }) => items.length > 0);
    // Only cards are counted, even where boards or actions match too.
    return { groups, status: isAsked ? countText(found.length, query.trim()) : '' };
  }

  const sheet = openSheet(document, {
    id: 'palette',
    label: 'paletteTitle',
    focus: 'input',
    life,
    view({ close, redraw, dialog, onClose }) {
      let found = find();
      const findAgain = () => {
        found = find();
        redraw();
      };
      // What onChange returns ends the listening, so it is handed to onClose: a closed sheet must
      // not be searched and redrawn.
      if (onChange) onClose(onChange(findAgain));
      const items = () => found.groups.flatMap((group) => group.items);

      // The row is looked up after the redraw, as new results may have brought it. Without results
      // there is no such row, and nothing scrolls.
      function choose(index: number): void {
        chosen = index;
        redraw();
        dialog.querySelector(`#${optionId(chosen)}`)?.scrollIntoView({ block: 'nearest' });
      }
      // The item is undefined when Enter is pressed with nothing found; the sheet then stays open.
      // Otherwise closing comes first, since an opener such as openCommandPalette gives up while
      // there is a dialog.
      function run(item: PaletteItem | undefined): void {
        if (!item) return;
        close();
        item.run();
      }
      function onKeyDown(event: KeyboardEvent): void {
        const { length } = items();
        // Undefined for keys other than the two arrows. Adding the length before the remainder
        // lets the choice go round: of 5 rows, up from 0 gives (0 - 1 + 5) % 5 = 4, and down from
        // 4 gives 0. An empty list is left out below, as a remainder by 0 is NaN.
        const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
        // While an input method composes a word, Enter and the arrows belong to it.
        if (event.isComposing || (!step && event.key !== 'Enter' && event.key !== 'Escape')) return;
        event.preventDefault();
        // the engine would only empty the field
        if (event.key === 'Escape') close();
        else if (!step) run(items()[chosen]);
        else if (length > 0) choose((chosen + step + length) % length);
      }

      return () => (
        <div class="sheet-page">
          <h2 id="paletteTitle" class="for-ears">
            Search cards
          </h2>
          <input
            class="palette-field"
            {...COMBOBOX}
            aria-label={LABEL}
            placeholder={LABEL}
            aria-controls="palette-results"
            aria-autocomplete="list"
            aria-activedescendant={items().length > 0 ? optionId(chosen) : undefined}
            autocomplete="off"
            onInput={({ currentTarget }) => {
              // The order matters: find reads the query, and choose redraws with what was found.
              query = currentTarget.value;
              found = find();
              choose(0);
            }}
            onKeyDown={onKeyDown}
          />
          <p class="hint palette-status" role="status">
            {found.status}
          </p>
          <Results groups={found.groups} chosen={chosen} run={run} />
          <div class="palette-foot">
            <p class="hint">Up and down to choose, Enter to open, Esc to close</p>
            <button type="button" onClick={() => close()}>
              Close
            </button>
          </div>
        </div>
      );
    },
  });
  sheet.dialog.classList.add('palette');
}

type ResultsProps = {
  readonly groups: readonly Group[];
  readonly chosen: number;
  run(item: PaletteItem): void;
};

function Results({ groups, chosen, run }: ResultsProps) {
  let index = 0;
  return (
    <div id="palette-results" class="palette-hits" role="listbox" aria-label="Results" tabIndex={-1}>
      {groups.map(({ name, items }) => (
        // biome-ignore lint/a11y/useSemanticElements: a list of results has groups, not fields
        <div key={name} role="group" aria-label={name}>
          <p class="list-heading" aria-hidden="true">
            {name}
          </p>
          {items.map((item) => {
            // Runs on across the groups, in the order in which items() flattens them. With 2 cards
            // and 3 actions, the actions get 2, 3 and 4. Each row needs its own constant, as index
            // has moved on by the next one.
            const at = index++;
            return (
              // biome-ignore lint/a11y/useKeyWithClickEvents: the field above has the keys
              <div
                key={item.id}
                id={optionId(at)}
                class="row"
                role="option"
                tabIndex={-1}
                aria-selected={at === chosen}
                onClick={() => run(item)}
              >
                {item.paper && <span class="dot paper" data-paper={item.paper} />}
                <span class="row-title" dir="auto">
                  {startOf(item.title)}
                </span>
                {item.context && (
                  <span class="row-line" dir="auto">
                    {item.context}
                  </span>
                )}
              </div>
            );
          })}
        </div>
      ))}
    </div>
  );
}

function countText(count: number, query: string): string {
  if (count === 0) return `No cards match “${query}”.`;
  return count === 1 ? '1 card' : `${count} cards`;
}
