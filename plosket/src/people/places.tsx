import { useEffect, useState } from 'preact/hooks';
import type { RelayChange } from '../../../lib/board/places/change.ts';
import type { Endpoint, RelayEndpoint } from '../../../lib/board/places/reach.ts';
import { readFileServers } from '../../../lib/board/store/boards-here.ts';
import { nowSeconds } from '../../../lib/flow/clock.ts';
import type { PersonBoards } from '../boards/person-boards.ts';
import { AddressForm } from './address-form.tsx';
import { hostOf } from './naming.ts';
import type { PageProps, PeoplePages } from './pages.ts';
import {
  answeringCount,
  findOnRelayLabel,
  findOnRelayText,
  graceNote,
  historyLine,
  movesUsedText,
  NO_ANSWER,
  NOT_CHANGED,
  type PlaceKind,
  relayChangeLines,
  relayChangeRefusalText,
  relayEditingState,
  relayStateLabel,
  removePlaceQuestion,
} from './place-words.ts';

const SERVERS_HINT =
  'Files are encrypted on this device before upload, and go to every server in this list. Servers see scrambled data, its size and your connection.';
const SAME_SERVER =
  'Using the same server for your board list and this board’s files lets it tie the two together by your connection.';
const MOST_HISTORY = 5;

/** Shows where the board lies. The keeper can move it. */
export function PlacesPage({ pages }: PageProps) {
  const { board, own, model, isBusy } = pages;
  const { served } = own;
  const { facts, card } = model;
  const listServer = useListServer(board.boards, facts?.places.servers.length === 0);
  if (!facts) return null;
  const { places } = facts;
  const { isKeeper, relays, servers, change, history, unreachableSince } = places;
  const { isOff, notes } = relayEditingState(places, board.name, served.isOnline());
  const lines = [...(change ? relayChangeLines(change, relays) : []), ...notes];
  const nowMs = board.boards.clock.nowMs();
  const movesUsed = isKeeper && !isOff && card?.isOut && card.isLocked ? (facts.progress?.moves ?? 0) : null;

  const stateOf = (relay: RelayEndpoint) =>
    relay.graceUntil === undefined
      ? [relayStateLabel(relay, nowMs), relay.refusesKey && 'It refuses the new key.'].filter(Boolean).join('. ')
      : graceNote(relay.graceUntil);
  const stateOfServer = ({ graceUntil }: Endpoint) => (graceUntil === undefined ? '' : graceNote(graceUntil));

  return (
    <>
      <div role="status">
        {lines.map((line) => (
          <p key={line}>{line}</p>
        ))}
      </div>
      {movesUsed !== null && <p class="hint">{movesUsedText(movesUsed)}</p>}
      <section class="sheet-part" aria-label="Relays">
        <p class="hint">{answeringCount(relays)}</p>
        <List pages={pages} kind="relay" isOff={isOff} places={relays} lineOf={stateOf} />
        {isKeeper && (
          <AddressForm
            id="add-relay"
            label="Add a relay"
            hint="Starts with wss://"
            button="Add relay"
            isOff={isOff || isBusy}
            submit={(address) => move(pages, 'relay', { addRelays: [address] })}
          />
        )}
        {!isKeeper && unreachableSince !== null && (
          <AddressForm
            id="find-relay"
            label={findOnRelayLabel(board.name)}
            hint="Starts with wss://"
            button="Look there"
            isOff={isBusy}
            submit={(address) => look(pages, address)}
          />
        )}
      </section>
      <section class="sheet-part" aria-labelledby="servers-heading">
        <h3 id="servers-heading">File servers</h3>
        <p class="hint">{SERVERS_HINT}</p>
        <List pages={pages} kind="server" isOff={isOff} places={servers} lineOf={stateOfServer} />
        {isKeeper && listServer !== null && (
          <AddressForm
            id="add-server"
            label="Add a file server"
            hint={listServer ? SAME_SERVER : 'Starts with https://'}
            suggested={listServer}
            button="Add file server"
            isOff={isOff || isBusy}
            submit={(address) => move(pages, 'server', { addServers: [address] })}
          />
        )}
      </section>
      {history.length > 0 && (
        <ul class="place-history hint" aria-label="Latest changes">
          {history
            .slice(-MOST_HISTORY)
            .reverse()
            .map((each) => (
              <li key={`${each.op} ${each.url} ${each.at}`}>{historyLine(each)}</li>
            ))}
        </ul>
      )}
    </>
  );
}

/** Where the person's own list of boards lies: a board without file servers may begin with that one. Null until it is known. */
function useListServer({ database, person, fileServers }: PersonBoards, isWanted: boolean): string | undefined | null {
  const [server, setServer] = useState<string | undefined | null>(null);
  useEffect(() => {
    if (!isWanted) return;
    readFileServers(database, person.pubkey).then(
      ([own = fileServers[0]]) => setServer(own),
      (error) => {
        console.warn('boards: no file server is suggested:', error);
        setServer(undefined);
      },
    );
  }, [database, person, fileServers, isWanted]);
  return isWanted ? server : undefined;
}

/** Gives why not, or null. */
async function move(pages: PeoplePages, kind: PlaceKind, change: RelayChange): Promise<string | null> {
  const { own, model } = pages;
  try {
    const result = await own.served.kept?.move(change);
    if (result?.status === 'refused') return relayChangeRefusalText(result, kind);
  } catch (error) {
    if (own.session.current()) console.warn('boards: the relays are not changed:', error);
    return NOT_CHANGED;
  }
  // a key that waits may go out there
  if (model.card) model.tryNow();
  await model.refresh();
  return null;
}

async function look({ board, own, model }: PeoplePages, address: string): Promise<string | null> {
  try {
    const found = await own.served.findOnRelay(address);
    const text = findOnRelayText(found, board.name);
    if (found.status !== 'searched') return text;
    board.boards.announce(text);
  } catch (error) {
    if (own.session.current()) console.warn('boards: a relay could not be searched:', error);
    return NO_ANSWER;
  }
  await model.refresh();
  return null;
}

type ListProps<Place extends Endpoint> = PageProps & {
  readonly kind: PlaceKind;
  readonly isOff: boolean;
  readonly places: readonly Place[];
  lineOf(place: Place): string;
};

function List<Place extends Endpoint>({ pages, kind, isOff, places, lineOf }: ListProps<Place>) {
  const { board, model, isBusy, ask, act } = pages;
  const isKeeper = model.facts?.places.isKeeper === true;

  function askToRemove(url: string): void {
    const change = kind === 'relay' ? { removeRelays: [url] } : { removeServers: [url] };
    const left = { address: url, kind, board: board.name, cards: board.view?.records ?? [] };
    ask(removePlaceQuestion(left, nowSeconds(board.boards.clock)), () =>
      act(async () => (await move(pages, kind, change)) ?? ''),
    );
  }

  if (places.length === 0) return null;
  return (
    <ul class="rows">
      {places.map((place) => (
        <li key={place.url} class="row">
          <span class="row-title place">{hostOf(place.url)}</span>
          {lineOf(place) && <span class="row-line">{lineOf(place)}</span>}
          {isKeeper && place.graceUntil === undefined && (
            <button
              id={`leave-${kind}-${places.indexOf(place)}`}
              class="row-end"
              type="button"
              aria-label={`Remove ${hostOf(place.url)}`}
              disabled={isOff || isBusy}
              onClick={() => askToRemove(place.url)}
            >
              Remove
            </button>
          )}
        </li>
      ))}
    </ul>
  );
}
