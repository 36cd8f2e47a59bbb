import { Icon } from '../../../lib/ui/icons.tsx';
import { MenuButton, type MenuItem, type MenuSections } from '../../../lib/ui/menu.tsx';
import { RoomAvatar } from '../../../lib/ui/room-avatar.tsx';
import { showShortcuts } from '../appearance/page-keys.ts';
import { TEXT_SIZES } from '../appearance/text-size.ts';
import { themeItems } from '../appearance/theme-items.ts';
import { openArchivedCards } from './archive/archived-sheet.tsx';
import { openBoardPalette } from './board-palette.ts';
import { openLabels } from './labels-dialog.tsx';
import { type ColumnActions, NAME_FIELDS } from './list-actions.ts';
import { NameForm } from './list-form.tsx';
import type { PartProps } from './page.ts';
import { PlanningTools, planningItems } from './planning/planning-view.tsx';
import { boardStatusText } from './status-words.ts';

/** Rounds before the name of a button. */
const MOST_FACES = 3;
/** The longest text beside the board's name, in characters. Whole sentences get a line below the header, so that they are never cut. */
const LONGEST_BELOW_NAME = 30;

type HeaderProps = PartProps & { readonly columns: ColumnActions };

export function BoardHeader({ page, shown, columns }: HeaderProps) {
  const { options, run } = page;
  const { view, mayWrite } = shown;
  const { leave, actions, statusNote, statusActions, statusChip } = options;
  const status = boardStatusText(view, statusNote?.(view) ?? null);
  const isSentence = status.length > LONGEST_BELOW_NAME;
  return (
    <header class="board-header">
      {leave && (
        <button class="icon-button" type="button" aria-label="All boards" title="All boards" onClick={leave}>
          <Icon name="back" />
        </button>
      )}
      <div class="board-names">
        <BoardTitle page={page} shown={shown} columns={columns} />
        <div class="board-status">
          <p class={isSentence ? 'for-ears' : 'hint'} role="status">
            {status}
          </p>
          {statusChip?.(view)}
        </div>
      </div>
      <div class="board-tools">
        <PlanningTools page={page} />
        <button
          class="icon-button board-search"
          type="button"
          aria-label="Search"
          title="Search"
          onClick={() => openBoardPalette(page)}
        >
          <Icon name="search" />
        </button>
        {mayWrite && view.hasUndo && (
          <button
            class="icon-button"
            type="button"
            aria-label="Undo"
            title="Undo"
            onClick={() => void run({ type: 'undo' })}
          >
            <Icon name="undo" />
          </button>
        )}
        {actions?.(view).map(({ label, name, isMain, faces = [], run: press }) => (
          <button
            key={label}
            class={isMain ? 'primary' : faces.length > 0 ? 'with-faces' : undefined}
            type="button"
            aria-label={name}
            onClick={press}
          >
            {faces.slice(0, MOST_FACES).map(({ pubkey, name: person }) => (
              <RoomAvatar key={pubkey} roomId={pubkey} title={person} />
            ))}
            <span>{label}</span>
          </button>
        ))}
        <MenuButton
          id="board-more"
          class="icon-button board-more"
          label="More board actions"
          sections={() => moreSections(page)}
        >
          <Icon name="more" />
        </MenuButton>
      </div>
      {isSentence && (
        <div class="board-sentence">
          <p class="hint" aria-hidden="true">
            {status}
          </p>
          {statusActions?.(view).map(({ label, run: press }) => (
            <button key={label} type="button" onClick={press}>
              {label}
            </button>
          ))}
        </div>
      )}
    </header>
  );
}

function BoardTitle({ page, shown, columns }: HeaderProps) {
  const { view, mayWrite } = shown;
  const name = view.name || 'Untitled board';
  const isRenamed = mayWrite && columns.editing?.kind === 'rename-board';
  return (
    <>
      <h1 class={isRenamed ? 'for-ears' : undefined} dir="auto" tabIndex={-1}>
        {view.ended || isRenamed ? (
          name
        ) : (
          <button
            class="board-title-button"
            type="button"
            disabled={!mayWrite}
            aria-description="Rename board"
            aria-expanded={false}
            onClick={() => columns.edit({ kind: 'rename-board' })}
          >
            {name}
          </button>
        )}
      </h1>
      {isRenamed && (
        <NameForm
          drafts={page.drafts}
          place={{ boardId: view.boardId, field: NAME_FIELDS['rename-board'] }}
          text={view.name}
          submit="Save"
          missing="Board name cannot be empty."
          keep={columns.renameBoard}
          close={() => columns.edit(null)}
        />
      )}
    </>
  );
}

function moreSections(page: PartProps['page']): MenuSections {
  const { view, mayWrite } = page.shown();
  const starters = view.starterCardIds.length;
  const { ownerDocument: document } = page.root;
  const hasRoom = page.root.querySelector('.board-search')?.checkVisibility() === true;
  return [
    hasRoom ? [] : [{ label: 'Search', run: () => openBoardPalette(page) }, ...planningItems(page)],
    [
      { label: 'Archived cards', run: () => openArchivedCards(page) },
      { label: 'Keyboard shortcuts', run: () => showShortcuts(document) },
      ...(mayWrite ? [{ label: 'Labels', run: () => openLabels(page) }] : []),
      ...(mayWrite && starters > 0
        ? [{ label: 'Remove starter cards', run: () => void removeStarterCards(page, starters) }]
        : []),
    ],
    ...(page.options.more?.(view) ?? []),
    { heading: 'Text size', items: textSizes(page) },
    { heading: 'Appearance', items: themeItems(page.options.theme) },
  ];
}

const textSizes = ({ options: { textSize }, say }: PartProps['page']): readonly MenuItem[] =>
  textSize
    ? TEXT_SIZES.map(([size, label]) => ({
        label,
        checked: size === textSize.current,
        run() {
          textSize.choose(size);
          say(`Text size: ${label}.`);
        },
      }))
    : [];

async function removeStarterCards({ dialogs, run, say, signal, current }: PartProps['page'], count: number) {
  const isMeant = await dialogs.confirmInRoom(
    { signal, current },
    {
      title: count === 1 ? 'Remove the starter card?' : `Remove the ${count} starter cards?`,
      message: 'They go for everyone in this board. Undo restores them.',
      confirmLabel: 'Remove starter cards',
      cancelLabel: 'Keep them',
    },
  );
  if (isMeant && (await run({ type: 'removeStarterCards' }))) {
    say('Starter cards moved to Archived cards. Undo restores them.');
  }
}
