/*
 * Asks in a sheet which cards to show, and stores the answer as the filter of the page. The fields
 * begin with the present filter and then keep their own state, so nothing changes until the form
 * is sent or the filter is cleared. Both ways go through apply, which closes the sheet and hands a
 * whole new filter to filterCards. That function also serves callers outside the sheet.
 */
import type { ComponentChildren } from 'preact';
import { cardLabels, paperOfLabel } from '../../../../lib/board/document/papers.ts';
import { RoomAvatar } from '../../../../lib/ui/room-avatar.tsx';
import { openSheet } from '../../../../lib/ui/sheet.ts';
import { hasDialog } from '../../appearance/shortcuts.ts';
import type { BoardPage } from '../page.ts';
import { type CardFilter, DUE_CHOICES, NO_FILTER } from './filter.ts';

/**
 * Serves as both the placeholder and the accessible name of the field.
 */
const SEARCH = 'Search title, description, labels and people';

/**
 * Replaces the filter as a whole and does not merge it with the old one. Afterwards the focus goes
 * to the control from which the filter can be opened again.
 */
export function filterCards(page: BoardPage, filter: CardFilter): void {
  page.planning.filter = filter;
  // a narrow bar has the filter in its menu
  if (!page.focus('.board-filter')) page.focus('.board-more');
}

/** Asks which cards to show. */
export function openFilter(page: BoardPage): void {
  const { ownerDocument: document } = page.root;
  if (hasDialog(document)) return;
  const { members, labels } = page.shown();
  // The person who looks has the pill “Me”, whose value is `me` and not the public key. Left in
  // here, they would be offered twice.
  const others = members.filter(({ pubkey }) => pubkey !== page.identity.personPubkey);
  // Passes the ids of all labels as if one card had them, to get the labels to offer from the same
  // function that serves cards.
  const known = cardLabels({ labels: [...labels.keys()] }, labels);
  // Read once at opening, as the starting state of the fields.
  const { filter } = page.planning;

  const sheet = openSheet(document, {
    id: 'cardFilter',
    label: 'cardFilterTitle',
    focus: '[type="search"]',
    life: page,
    view({ close }) {
      // Closing comes first, because filterCards moves the focus to a button of the page behind
      // the sheet.
      const apply = (next: CardFilter) => {
        close();
        filterCards(page, next);
      };
      return (
        <form
          autocomplete="off"
          onSubmit={(event) => {
            // Without this the browser would send the form and load a page.
            event.preventDefault();
            // Form data contains only ticked boxes. A group with none ticked therefore becomes an
            // empty list, which asks for nothing. As the filter is built from the form alone, an
            // earlier choice that no longer has a pill is dropped.
            const chosen = new FormData(event.currentTarget);
            // Entries may be files by their type, so each is turned into text.
            const all = (name: string) => chosen.getAll(name).map(String);
            apply({
              query: String(chosen.get('query')),
              assignees: all('assignees'),
              labels: all('labels'),
              due: all('due'),
            });
          }}
        >
          <div class="sheet-head">
            <h2 id="cardFilterTitle">Filter cards</h2>
          </div>
          <div class="sheet-body">
            <input type="search" name="query" defaultValue={filter.query} placeholder={SEARCH} aria-label={SEARCH} />
            <fieldset>
              <legend>Assigned to</legend>
              <Pill name="assignees" value="me" filter={filter}>
                Me
              </Pill>
              <Pill name="assignees" value="unassigned" filter={filter}>
                Unassigned
              </Pill>
              {others.map(({ pubkey, name }) => (
                <Pill key={pubkey} name="assignees" value={pubkey} filter={filter}>
                  <RoomAvatar roomId={pubkey} title={name} />
                  <span dir="auto">{name}</span>
                </Pill>
              ))}
            </fieldset>
            {known.length > 0 && (
              <fieldset>
                <legend>Labels</legend>
                {known.map(({ id, name, color }) => (
                  <Pill key={id} name="labels" value={id} filter={filter}>
                    <span class="dot paper" data-paper={paperOfLabel(color)} />
                    <span dir="auto">{name}</span>
                  </Pill>
                ))}
              </fieldset>
            )}
            <fieldset>
              <legend>Due date</legend>
              {Object.entries(DUE_CHOICES).map(([value, text]) => (
                <Pill key={value} name="due" value={value} filter={filter}>
                  {text}
                </Pill>
              ))}
            </fieldset>
            <p class="hint">Choices within a group match any. Each selected group must match.</p>
          </div>
          <div class="sheet-buttons">
            <button class="filter-clear" type="button" onClick={() => apply(NO_FILTER)}>
              Clear filters
            </button>
            <button type="button" onClick={() => close()}>
              Cancel
            </button>
            <button class="primary" type="submit">
              Apply filters
            </button>
          </div>
        </form>
      );
    },
  });
  sheet.dialog.classList.add('card-filter');
}

/**
 * The names are those fields of CardFilter that hold lists. They serve both as the key into the
 * filter and as the name under which the form data is read.
 */
type PillProps = {
  readonly name: 'assignees' | 'labels' | 'due';
  readonly value: string;
  readonly filter: CardFilter;
  readonly children: ComponentChildren;
};

/**
 * A checkbox that sets only its default: ticking it changes the form and not the filter, so Cancel
 * has nothing to undo.
 */
const Pill = ({ name, value, filter, children }: PillProps) => (
  <label class="pill">
    <input type="checkbox" name={name} value={value} defaultChecked={filter[name].includes(value)} />
    {children}
  </label>
);
