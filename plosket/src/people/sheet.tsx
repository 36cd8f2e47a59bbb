import type { Life } from '../../../lib/flow/life.ts';
import { openSheet, type Sheet } from '../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../lib/ui/sheet-page.tsx';
import type { BoardOnScreen, ServedHere } from '../boards/board-on-screen.ts';
import type { PeopleModel } from './change-model.ts';
import { InvitePage } from './invite.tsx';
import { ListServerPage } from './list-server.tsx';
import { NamePage } from './own-name.tsx';
import type { PageName, PageProps, PeoplePages } from './pages.ts';
import { PeoplePage } from './people.tsx';
import type { Question } from './people-words.ts';
import { PlacesPage } from './places.tsx';

type SheetNeeds = {
  readonly board: BoardOnScreen;
  readonly own: ServedHere;
  readonly model: PeopleModel;
  /** The life of the sheet: it ends when another window writes on the board, or the person looks at something else. */
  readonly life: Life;
};

type Asked = { readonly question: Question; run(): void };

/** `from` is the id of what led there. */
type Step = { readonly page: PageName | Asked; readonly from: string };

const PAGES: Readonly<Record<PageName, { readonly title: string; View(props: PageProps): preact.VNode | null }>> = {
  people: { title: 'People', View: PeoplePage },
  name: { title: 'Your name', View: NamePage },
  invite: { title: 'Invite link', View: InvitePage },
  relays: { title: 'Relays', View: PlacesPage },
  'list-server': { title: 'Save your board list', View: ListServerPage },
};

const NOT_DONE = 'This change has not completed. Check your connection and try again.';

const FIRST_CONTROL = ':is(.sheet-body, .sheet-buttons) :is(input, button):enabled';

/** Gives what opens the sheet about who is on the board, at one of its pages, or at a field there. */
export function createPeopleSheet({ board, own, model, life }: SheetNeeds): (at?: PageName, focus?: string) => void {
  const { document } = board.boards;
  let go = (_page: PageName, _focus?: string) => {};

  function pagesIn({ dialog, redraw, close, current, onClose }: Sheet) {
    const steps: Step[] = [{ page: 'people', from: '' }];
    let isBusy = false;
    let note = '';

    function show(focus: string): void {
      note = '';
      redraw();
      const found = (focus && dialog.querySelector<HTMLElement>(focus)) || dialog.querySelector<HTMLElement>('button');
      found?.focus({ preventScroll: true });
    }
    function goOn(page: Step['page'], focus = FIRST_CONTROL): void {
      steps.push({ page, from: document.activeElement?.id ?? '' });
      show(focus);
    }
    function back(): void {
      const from = steps.pop()?.from;
      show(from ? `#${from}:enabled` : '');
    }

    async function act(work: () => Promise<string>): Promise<void> {
      if (isBusy) return;
      [isBusy, note] = [true, 'Working…'];
      redraw();
      try {
        note = await work();
      } catch (error) {
        if (own.session.current()) console.warn('boards: what was asked of one is held:', error);
        note = NOT_DONE;
      }
      isBusy = false;
      redraw();
      if (current()) await model.refresh();
    }

    go = (page, focus) => {
      steps.length = 1;
      if (page !== 'people') goOn(page, focus);
      else show(dialog.querySelector('#change-heading') ? '#change-heading' : '#people-title');
    };
    onClose(model.onChange(redraw));
    onClose(own.session.subscribe(redraw));
    void model.refresh();

    return () => {
      const { page } = steps.at(-1) as Step;
      const way = { back: steps.length > 1 ? back : undefined, close };
      if (typeof page === 'object') {
        const answer = () => {
          steps.pop();
          show('');
          page.run();
        };
        return <Ask {...way} question={page.question} isOnline={own.served.isOnline()} answer={answer} />;
      }
      const { title, View } = PAGES[page];
      const pages: PeoplePages = {
        board,
        own,
        model,
        isBusy,
        go: goOn,
        ask: (question, run) => goOn({ question, run }),
        act: (work) => void act(work),
      };
      return (
        <SheetPage key={page} id="people-title" title={title} isFocusable {...way}>
          <View pages={pages} />
          <p class="hint" role="status">
            {note}
          </p>
        </SheetPage>
      );
    };
  }

  return (at = 'people', focus) => {
    openSheet(document, { id: 'board-people', label: 'people-title', life, atSide: true, view: pagesIn });
    go(at, focus);
  };
}

type AskProps = {
  readonly question: Question;
  readonly isOnline: boolean;
  readonly back: (() => void) | undefined;
  close(): void;
  answer(): void;
};

/** The way back has the focus: Enter alone confirms nothing. */
function Ask({ question, isOnline, back, close, answer }: AskProps) {
  const { title, paragraphs, key, keep, confirm, isDanger, offline } = question;
  const why = isOnline ? undefined : offline;
  return (
    <SheetPage
      id="people-title"
      title={title}
      back={back}
      close={close}
      buttons={
        <>
          <button type="button" onClick={back}>
            {keep}
          </button>
          <button
            class={isDanger ? 'danger primary' : 'primary'}
            type="button"
            disabled={why !== undefined}
            onClick={answer}
          >
            {confirm}
          </button>
        </>
      }
    >
      {paragraphs.map((text) => (
        <p key={text} dir="auto">
          {text}
        </p>
      ))}
      {key && (
        <div>
          <p class="hint">Their key</p>
          <p class="key whole-key">{key}</p>
        </div>
      )}
      {why && <p role="alert">{why}</p>}
    </SheetPage>
  );
}
