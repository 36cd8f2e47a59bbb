/*
 * Shows the search over imported history: a form, a line of status and the list of hits, each with
 * a button to delete it. The state lives in the history object, and the panel only calls its
 * search and remove and draws what it holds. The same query that found the items is turned into a
 * pattern again to mark the hits in each excerpt.
 */
import { escapePattern } from '../../../lib/chat/escape-pattern.ts';
import { formatClock, formatDate } from '../../../lib/ui/dates.ts';
import { Icon } from '../../../lib/ui/icons.tsx';
import { excerptOf } from '../conversation/search/conversation-search.ts';
import type { HistoryDocument } from './history-index.ts';
import type { HistorySearch } from './search.ts';

type SearchPanelProps = {
  readonly history: HistorySearch;
  nameOf(pubkey: string): string;
};

const TITLE = 'Search imported history on this device';

export function SearchPanel({ history, nameOf }: SearchPanelProps) {
  const { query, status, isBusy, results } = history;
  const search = async (event: SubmitEvent) => {
    event.preventDefault();
    // Taken before the await, because the browser clears currentTarget once the event has been
    // dispatched.
    const form = event.currentTarget as HTMLFormElement;
    // The results unpacked above belong to the render before this search. After the await they are
    // therefore read from history again.
    await history.search((form.elements.namedItem('query') as HTMLInputElement).value);
    // in a small window, what was found would stand below it
    form.parentElement?.scrollIntoView({ block: history.results.length > 0 ? 'start' : 'nearest' });
  };
  // The field is uncontrolled: query only gives its first value, and what was typed is read on
  // submit. While isBusy holds, neither a search nor a deletion can be started.
  return (
    <section id="importedHistorySearch" class="searched" aria-label={TITLE}>
      <form class="with-button" noValidate autocomplete="off" onSubmit={search}>
        <input name="query" type="search" defaultValue={query} aria-label={TITLE} placeholder={TITLE} dir="auto" />
        <button id="searchImportedHistory" type="submit" disabled={isBusy}>
          {isBusy ? 'Searching this device…' : 'Search this device'}
        </button>
      </form>
      <p class="hint" role="status">
        {status}
      </p>
      {results.length > 0 && (
        <ul class="found">
          {results.map((item) => (
            <Found key={item.id} item={item} query={query} nameOf={nameOf} isBusy={isBusy} remove={history.remove} />
          ))}
        </ul>
      )}
    </section>
  );
}

type FoundProps = Pick<HistorySearch, 'query' | 'isBusy' | 'remove'> &
  Pick<SearchPanelProps, 'nameOf'> & { readonly item: HistoryDocument };

function Found({ item, query, nameOf, isBusy, remove }: FoundProps) {
  const { text, participant, sentAt } = item;
  return (
    <li>
      <p dir="auto">
        {excerptOf(text, patternOf(query)).map((run) => (run.isFound ? <mark>{run.text}</mark> : run.text))}
      </p>
      <p class="hint">
        <bdi>{participant === undefined ? 'unknown…' : nameOf(participant)}</bdi> · {formatDate(sentAt)},{' '}
        {formatClock(sentAt)}
      </p>
      <button
        class="icon-button"
        type="button"
        aria-label="Delete from this device and box"
        title="Delete from this device and box"
        disabled={isBusy}
        onClick={() => void remove(item)}
      >
        <Icon name="trash" />
      </button>
    </li>
  );
}

/**
 * Finds nothing in a text with at least one character, since its end would have to be its start.
 * An empty pattern would instead match at every position.
 */
const NOTHING = /$^/gu;
/**
 * Escaping makes signs such as a dot count literally, and case is ignored: " Rose " becomes
 * /Rose/giu and marks "rose" in "Under the rose".
 */
const patternOf = (query: string) => (query.trim() ? new RegExp(escapePattern(query.trim()), 'giu') : NOTHING);
