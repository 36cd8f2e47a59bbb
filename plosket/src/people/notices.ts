import type { BoardNotice } from '../board/options.ts';
import type { PeopleModel } from './change-model.ts';
import { changeNeedsYouText, saveKeyText } from './change-words.ts';
import type { PageName } from './pages.ts';
import { LIST_FAILURES } from './refusals.ts';

type NoticeNeeds = {
  readonly board: string;
  /** The person wants to hear no more of their list. */
  readonly isListHidden: boolean;
  hideList(): void;
  open(at?: PageName): void;
};

/** What about the people on a board waits for the person, above its lists. */
export function peopleNotices(model: PeopleModel, needs: NoticeNeeds): readonly BoardNotice[] {
  const { card, facts, list, listFailure } = model;
  const { board, isListHidden, hideList, open } = needs;
  const asking = facts?.requests.length ?? 0;
  return [
    ...(asking > 0
      ? [{ id: 'asking', text: askingText(asking), actions: [{ label: 'Show who asks', run: () => open() }] }]
      : []),
    ...(card && (card.isHeld || card.id === 'review')
      ? [
          {
            id: 'change',
            text: changeNeedsYouText(card.removed),
            actions: [{ label: 'Open People', run: () => open() }],
          },
        ]
      : []),
    ...(list !== 'saved' && !isListHidden
      ? [
          {
            id: 'list',
            text: [listFailure && LIST_FAILURES[listFailure], saveKeyText(board)].filter(Boolean).join(' '),
            actions:
              list === 'saving'
                ? []
                : [
                    { label: 'Update board list', run: () => void model.saveList() },
                    ...(listFailure === 'no-server'
                      ? [{ label: 'Choose a file server', run: () => open('list-server') }]
                      : []),
                    { label: 'Not now', run: hideList },
                  ],
          },
        ]
      : []),
  ];
}

const askingText = (count: number): string =>
  count === 1 ? 'Somebody asks to come onto this board.' : `${count} people ask to come onto this board.`;
