import { Icon } from '../../../../lib/ui/icons.tsx';
import type { CallTile, SharedScreen } from '../call-tiles.ts';
import type { CallMarks } from '../share/marks/call-marks.ts';
import { MarksCanvas } from '../share/marks/marks-canvas.tsx';
import { dragSelf, swipe } from './by-hand.ts';
import type { Corner } from './layout.ts';
import type { Staged } from './stage-model.ts';
import { ScreenTile, Tile } from './tile.tsx';

export type StageView = {
  readonly tiles: readonly CallTile[];
  readonly screens: readonly SharedScreen[];
  readonly staged: Staged;
};

export type StageActions = {
  /** Told the element in which everybody stands, when it comes and when it goes. */
  measure(room: HTMLElement | null): void;
  scrolled(room: HTMLElement): void;
  turnTo(page: number): void;
  pin(person: string): void;
  moveSelf(corner: Corner): void;
  /** Null where this device has only one. */
  readonly switchCamera: (() => void) | null;
  /** What is drawn on shared screens. */
  readonly marks: Pick<CallMarks, 'on' | 'onChange'>;
  /** Shows a shared screen as large as the window. */
  expand(screen: SharedScreen): void;
};

/** Only whoever has a place is drawn: a call of many costs no more than what is seen of it. */
export function Stage({ tiles, screens, staged, ...actions }: StageView & StageActions) {
  const isPaged = staged.pages > 1;
  const featured = staged.people.get(staged.featured ?? '');
  return (
    <>
      {isPaged && <Pager {...staged} turnTo={actions.turnTo} />}
      <div
        id="room"
        data-layout={staged.mode}
        ref={actions.measure}
        onScroll={({ currentTarget }) => actions.scrolled(currentTarget)}
        onPointerDown={(event) => isPaged && swipe(event, (pages) => actions.turnTo(staged.page + pages))}
      >
        {tiles.map((tile) => {
          const place = staged.people.get(tile.id);
          const isFloating = staged.floating === tile.id;
          const drag = isFloating && featured && ((event: PointerEvent) => dragSelf(event, featured, actions.moveSelf));
          return (
            place && (
              <Tile
                key={tile.id}
                tile={tile}
                place={place}
                isFloating={isFloating}
                isFeatured={staged.featured === tile.id}
                {...(drag && { onPointerDown: drag })}
              >
                {staged.mode !== 'solo' && !tile.isSelf && (
                  <PinButton name={tile.name} isPinned={staged.pinned === tile.id} press={() => actions.pin(tile.id)} />
                )}
                {tile.isSelf && tile.cameras.length > 0 && actions.switchCamera && (
                  <SwitchCamera press={actions.switchCamera} />
                )}
              </Tile>
            )
          );
        })}
        {screens.map((screen) => {
          const place = staged.shares.get(screen.id);
          return (
            place && (
              <ScreenTile key={screen.id} screen={screen} place={place} expand={() => actions.expand(screen)}>
                <MarksCanvas marks={actions.marks} shareId={screen.shareId} aspect={screen.aspect} />
              </ScreenTile>
            )
          );
        })}
      </div>
    </>
  );
}

type PinProps = { readonly name: string; readonly isPinned: boolean; press(): void };

function PinButton({ name, isPinned, press }: PinProps) {
  const text = isPinned ? 'Unpin' : 'Pin';
  return (
    <button class="tilePin" type="button" aria-pressed={isPinned} aria-label={`${text} ${name}`} onClick={press}>
      {text}
    </button>
  );
}

/** On one's own picture, where one sees what it does. */
const SwitchCamera = ({ press }: { press(): void }) => (
  <button
    id="switchCamera"
    class="icon-button"
    type="button"
    aria-label="Switch camera"
    title="Switch camera"
    // the picture below can be dragged
    onPointerDown={(event) => event.stopPropagation()}
    onClick={press}
  >
    <Icon name="switchCamera" />
  </button>
);

type PagerProps = Pick<Staged, 'page' | 'pages'> & Pick<StageActions, 'turnTo'>;

function Pager({ page, pages, turnTo }: PagerProps) {
  const targets: Readonly<Record<string, number>> = {
    ArrowLeft: page - 1,
    PageUp: page - 1,
    ArrowRight: page + 1,
    PageDown: page + 1,
    Home: 0,
    End: pages - 1,
  };
  return (
    <fieldset
      id="galleryPager"
      class="galleryPager"
      aria-label="Gallery pages"
      onKeyDown={(event) => {
        const target = targets[event.key];
        if (target === undefined) return;
        event.preventDefault();
        turnTo(target);
      }}
    >
      <button type="button" aria-label="Previous gallery page" disabled={page === 0} onClick={() => turnTo(page - 1)}>
        ‹
      </button>
      <span role="status">
        Page {page + 1} of {pages}
      </span>
      <button
        type="button"
        aria-label="Next gallery page"
        disabled={page === pages - 1}
        onClick={() => turnTo(page + 1)}
      >
        ›
      </button>
    </fieldset>
  );
}
