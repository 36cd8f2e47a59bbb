import { findFalseNames } from '../../../lib/board/people/false-names.ts';
import { type BoardOnScreen, type BoardPart, whileServed } from '../boards/board-on-screen.ts';
import { createPeopleModel, type PeopleModel } from '../people/change-model.ts';
import { createNameOffer, type NameOffer } from '../people/name-offer.tsx';
import { peopleNotices } from '../people/notices.ts';
import type { PageName } from '../people/pages.ts';
import { YOU } from '../people/people-words.ts';
import { createPeopleSheet } from '../people/sheet.tsx';
import { personName } from '../words/people.ts';
import { LaneChip } from './lane-chip.tsx';
import { openSyncSheet } from './sync-sheet.tsx';

type Served = {
  readonly model: PeopleModel;
  readonly offerName: NameOffer;
  open(at?: PageName, focus?: string): void;
};

/** The part of the screen that tells who is on the board, and lets the keeper decide that. */
export function peoplePart(board: BoardOnScreen): BoardPart {
  const own = board.boards.person.pubkey;
  let served: Served | null = null;
  let isListHidden = false;

  whileServed(board, (serving, life) => {
    const model = createPeopleModel(board, serving, life);
    served = {
      model,
      offerName: createNameOffer(board, serving, life),
      open: createPeopleSheet({ board, own: serving, model, life }),
    };
    life.onClose(model.onChange(board.redraw));
    life.onClose(() => {
      served = null;
    });
    board.redraw();
  });

  board.openPlaces = (what = 'relay') => served?.open('relays', `#add-${what}`);
  const openSync = () =>
    openSyncSheet({
      board,
      places: () => served?.model.facts?.places ?? null,
      tryNow: () => served?.model.tryNow(),
      openRelays: () => board.openPlaces(),
    });

  return {
    /** The people on the board, or those who have told it their name, until the others have been read. */
    members() {
      const { memberNames = {} } = board.view ?? {};
      const people = served?.model.facts?.people.people.map(({ person }) => person) ?? Object.keys(memberNames);
      return [
        { pubkey: own, name: YOU },
        ...people.flatMap((pubkey) => (pubkey === own ? [] : [{ pubkey, name: personName(pubkey, memberNames) }])),
      ];
    },
    async findFalseNames(cardId) {
      const { session } = board.here;
      return session?.current() ? findFalseNames(session, own, cardId) : new Map();
    },
    actions({ ended }) {
      if (!served || ended) return [];
      const { model, open } = served;
      const people = model.facts?.people.people ?? [];
      const faces = people.map(({ person }) => ({ pubkey: person, name: model.nameOf(person) }));
      return [{ label: 'People', faces, run: () => open() }];
    },
    statusChip({ localOnly, ended }) {
      if (!served || localOnly || ended) return null;
      const relays = served.model.facts?.places.relays ?? [];
      return <LaneChip relays={relays.map(({ url }) => url)} open={openSync} />;
    },
    syncStorage: openSync,
    more({ ended }) {
      if (ended) return [];
      const relays = { label: 'Relays', run: () => served?.open('relays') };
      return [...(served ? [relays] : []), { label: 'Sync and storage', run: openSync }];
    },
    notices(view) {
      if (!served || view.ended) return [];
      const { model, offerName, open } = served;
      const waiting = peopleNotices(model, {
        board: board.name,
        isListHidden,
        hideList() {
          isListHidden = true;
          board.redraw();
        },
        open,
      });
      return [...waiting, ...offerName(view)];
    },
  };
}
