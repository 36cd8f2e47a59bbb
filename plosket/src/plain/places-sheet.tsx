/*
 * Opens the sheet that shows on which relays and file servers a board lies. One table describes
 * both kinds, and the same component draws a section for each from it. Whoever keeps the board can
 * add or remove an address: the table's functions turn it into a change, the change is carried
 * out, and the resulting text is told to the person. Everybody else sees the lists without
 * buttons.
 */
import type { RelayChange } from '../../../lib/board/places/change.ts';
import { inspectBoardEndpoints, type RelayEndpoint } from '../../../lib/board/places/reach.ts';
import { Icon } from '../../../lib/ui/icons.tsx';
import { type Acting, type OwnBoardHere, openBoardSheet } from './board-sheet.tsx';
import { moveText, placeText } from './board-texts.ts';

type PlacesNeeds = OwnBoardHere & { readonly document: Document; readonly person: string };

/** What can be done with one kind of places. */
const KINDS = [
  {
    kind: 'relays',
    title: 'Relays',
    icon: 'relay',
    label: 'Add a relay',
    placeholder: 'wss://',
    // Each change carries a single address under the field for its kind, so the component need not
    // know which kind it draws.
    add: (address: string): RelayChange => ({ addRelays: [address] }),
    remove: (address: string): RelayChange => ({ removeRelays: [address] }),
  },
  {
    kind: 'servers',
    title: 'File servers',
    icon: 'folder',
    label: 'Add a file server',
    placeholder: 'https://',
    add: (address: string): RelayChange => ({ addServers: [address] }),
    remove: (address: string): RelayChange => ({ removeServers: [address] }),
  },
] as const;

/** Where the board lies. Whoever keeps it can move it. */
export function openPlaces({ document, session, served, person, clock }: PlacesNeeds): Promise<void> {
  const { kept } = served;
  // Null for anybody who does not keep the board, and that alone hides the buttons and the form.
  const move = kept && (async (change: RelayChange) => moveText(await kept.move(change)));
  return openBoardSheet({
    document,
    session,
    served,
    clock,
    id: 'board-places',
    title: 'Where this board is',
    read: () => inspectBoardEndpoints({ session, person, clock }),
    // The kind doubles as the key into what was read, so it must match the field names there.
    view: (places, acting) =>
      KINDS.map((each) => <Places key={each.kind} {...each} places={places[each.kind]} acting={acting} move={move} />),
  });
}

type PlacesProps = Omit<(typeof KINDS)[number], 'kind'> & {
  /**
   * Only the address is certain to be there. The other details are optional, which lets relays and
   * servers share one component.
   */
  readonly places: readonly (Partial<RelayEndpoint> & { readonly url: string })[];
  readonly acting: Acting;
  /** Null where it is not for this person to decide. */
  readonly move: ((change: RelayChange) => Promise<string>) | null;
};

/**
 * Shows an address without its scheme and without a slash at the end, to keep rows short. The full
 * address remains the row's key and is what gets removed.
 */
const Places = ({ title, icon, label, placeholder, add, remove, places, acting, move }: PlacesProps) => (
  <section class="board-places" aria-label={title}>
    <h3>{title}</h3>
    {places.length > 0 ? (
      <ul class="rows">
        {places.map((place) => {
          const text = placeText(place);
          // A place with a grace time gets no Remove button.
          const { url, graceUntil } = place;
          return (
            <li key={url} class="row">
              <span class="row-icon">
                <Icon name={icon} />
              </span>
              <span class="row-title">{url.replace(/^(wss|https):\/\/|\/$/g, '')}</span>
              {text && <span class="row-line">{text}</span>}
              {move && !graceUntil && (
                <button
                  class="row-end"
                  type="button"
                  aria-label={`Remove ${url}`}
                  disabled={acting.isBusy}
                  onClick={() => acting.act(() => move(remove(url)))}
                >
                  Remove
                </button>
              )}
            </li>
          );
        })}
      </ul>
    ) : (
      <p class="hint">None</p>
    )}
    {move && (
      <form
        class="with-button"
        onSubmit={(event) => {
          event.preventDefault();
          // Kept in a variable because the browser clears currentTarget once the handler is done,
          // and the form is still needed after the wait.
          const form = event.currentTarget;
          const address = new FormData(form).get('address');
          // Blank input is ignored without a message; otherwise the address is trimmed before it
          // is added.
          if (typeof address !== 'string' || !address.trim()) return;
          acting.act(async () => {
            const said = await move(add(address.trim()));
            // Comes after the move, so that an address that could not be added stays in the field
            // to be corrected.
            form.reset();
            return said;
          });
        }}
      >
        <input name="address" aria-label={label} placeholder={placeholder} autocomplete="off" />
        <button type="submit" disabled={acting.isBusy}>
          Add
        </button>
      </form>
    )}
  </section>
);
