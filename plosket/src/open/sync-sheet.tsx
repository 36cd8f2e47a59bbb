import type { BoardEndpoints, Endpoint } from '../../../lib/board/places/reach.ts';
import { uploadsOf } from '../../../lib/board/waiting-files/waiting-file.ts';
import { every } from '../../../lib/flow/clock.ts';
import { openSheet } from '../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../lib/ui/sheet-page.tsx';
import { formatFileSize } from '../board/files/row-words.ts';
import { type BoardOnScreen, servedHere } from '../boards/board-on-screen.ts';
import { hostOf } from '../people/naming.ts';
import { answeringCount, graceNote, relayStateLabel } from '../people/place-words.ts';
import { laneOfBoard, READERS } from './lane-chip.tsx';

type SyncNeeds = {
  readonly board: BoardOnScreen;
  /** Null for a board that only this device has, and until it is known. */
  places(): BoardEndpoints | null;
  tryNow(): void;
  openRelays(): void;
};

const LOOK_MS = 5_000;

const TEXTS = {
  own: 'This board is only on this device. Invite people to share it.',
  unknown: 'This client cannot tell which lane this took.',
  seen: `Relays see scrambled changes, their size and when they happen. ${READERS}`,
  sheltered: 'Sheltered appears only when every relay this board uses is a box your own circle runs.',
  noServers: 'No file servers yet. Files can’t be attached until you add one.',
  kept: 'The browser has granted persistent storage. Keep another device in shared boards in case this device is lost.',
  mayGo:
    'This browser may clear your boards if space runs low. A board kept only on this device cannot be brought back once cleared.',
  notGranted: 'The browser could not grant persistent storage.',
} as const;

type Storage = { readonly used: number; readonly all: number; readonly isKept: boolean; readonly waiting: number };

/** How the board travels, and what it takes on this device. */
export function openSyncSheet({ board, places, tryNow, openRelays }: SyncNeeds): void {
  const { boards, boardId } = board;
  const { document, database, clock, person } = boards;
  const { storage } = navigator;
  let device: Storage | null = null;
  let problem = '';

  async function read(): Promise<Storage> {
    const [{ usage = 0, quota = 0 }, isKept, waiting] = await Promise.all([
      storage.estimate(),
      storage.persisted(),
      database.read(['device'], (all) => all.device.startingWith(uploadsOf({ person: person.pubkey, boardId }))),
    ]);
    return { used: usage, all: quota, isKept, waiting: waiting.length };
  }

  openSheet(document, {
    id: 'board-sync',
    label: 'sync-heading',
    life: board,
    view({ redraw, close, current, onClose }) {
      const look = () =>
        void read().then(
          (found) => {
            device = found;
            redraw();
          },
          (error) => current() && console.warn('boards: what the device holds is not known:', error),
        );
      async function keep(): Promise<void> {
        problem = (await storage.persist()) ? '' : TEXTS.notGranted;
        look();
      }
      onClose(every(clock, LOOK_MS, look));
      look();

      return () => {
        const found = places();
        const lane = laneOfBoard(found?.relays.flatMap(({ url, graceUntil }) => (graceUntil ? [] : [url])) ?? []);
        const files = board.view?.records.flatMap(({ attachments }) => attachments).length ?? 0;
        return (
          <SheetPage id="sync-heading" title="Sync and storage" close={close}>
            <section class="sheet-part" aria-labelledby="travels-heading">
              <h3 id="travels-heading">How this board travels</h3>
              {board.view?.localOnly ? (
                <p>{TEXTS.own}</p>
              ) : (
                <p>{lane ? `${lane.glyph} ${lane.label}. ${lane.meaning} ${TEXTS.seen}` : TEXTS.unknown}</p>
              )}
              <p class="hint">{TEXTS.sheltered}</p>
              {servedHere(board) && (
                <button type="button" onClick={tryNow}>
                  Try now
                </button>
              )}
            </section>
            {found && (
              <section class="sheet-part" aria-labelledby="places-heading">
                <h3 id="places-heading">Relays and file servers</h3>
                <p class="hint">{answeringCount(found.relays)}</p>
                <Places places={found.relays} stateOf={(relay) => relayStateLabel(relay, clock.nowMs())} />
                {found.servers.length > 0 ? (
                  <Places places={found.servers} stateOf={() => 'File server'} />
                ) : (
                  <p class="hint">{TEXTS.noServers}</p>
                )}
                <button
                  type="button"
                  onClick={() => {
                    close();
                    openRelays();
                  }}
                >
                  Change relays
                </button>
              </section>
            )}
            <section class="sheet-part" aria-labelledby="storage-heading">
              <h3 id="storage-heading">Storage on this device</h3>
              {device && (
                <>
                  <p>
                    {files} attached {files === 1 ? 'file' : 'files'}; {device.waiting} waiting on this device. Plosket
                    uses about {formatFileSize(device.used)} on this device of {formatFileSize(device.all)} available.
                  </p>
                  <p class="hint">{device.isKept ? TEXTS.kept : TEXTS.mayGo}</p>
                  {!device.isKept && (
                    <button type="button" onClick={() => void keep()}>
                      Ask to keep storage
                    </button>
                  )}
                </>
              )}
              <p role="alert">{problem}</p>
            </section>
          </SheetPage>
        );
      };
    },
  });
}

type PlacesProps<Place extends Endpoint> = {
  readonly places: readonly Place[];
  stateOf(place: Place): string;
};

const Places = <Place extends Endpoint>({ places, stateOf }: PlacesProps<Place>) => (
  <ul class="rows">
    {places.map((place) => (
      <li key={place.url} class="row">
        <span class="row-title place">{hostOf(place.url)}</span>
        <span class="row-line">{place.graceUntil ? graceNote(place.graceUntil) : stateOf(place)}</span>
      </li>
    ))}
  </ul>
);
