import { useState } from 'preact/hooks';
import { LONGEST_QUERY } from '../../../../lib/agent-context/retrieve.ts';
import { messageOf } from '../../../../lib/message-of.ts';
import { dayLabel } from '../../../../lib/ui/dates.ts';
import { Icon } from '../../../../lib/ui/icons.tsx';
import { openSheet } from '../../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../../lib/ui/sheet-page.tsx';
import type { UploadServer } from '../../files/page-files.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { ContextCopies } from './context-copies.tsx';
import { CreateForm, GrantForm, RecordForm } from './context-forms.tsx';
import { type ContextPanel, openContextPanel } from './context-panel.ts';
import { WhoMayRead } from './who-may-read.tsx';

/** Shows what the person keeps for their agents: their own collections, and those of this room. */
export function openContextSheet(room: OpenRoom, server: UploadServer | null): void {
  let panel: ContextPanel | null = null;
  let problem = '';
  const sheet = openSheet(room.page.window.document, {
    id: 'contextPanel',
    label: 'contextHeading',
    life: room,
    // a press outside would lose what is typed
    closedBy: 'closerequest',
    view:
      ({ close }) =>
      () => <Context panel={panel} problem={problem} close={() => close()} />,
  });
  if (panel) return;
  sheet.dialog.classList.add('wide');
  openContextPanel(room, server, { isWanted: sheet.current, redraw: sheet.redraw })
    .then((opened) => {
      panel = opened;
    })
    .catch((error) => {
      console.warn('A context could not be opened:', error);
      problem = messageOf(error);
    })
    .finally(sheet.redraw);
}

type ContextProps = { readonly panel: ContextPanel | null; readonly problem: string; close(): void };
type ContextPage = 'main' | 'create' | 'record' | 'grant' | 'copies';

const TITLES: Readonly<Record<ContextPage, string>> = {
  main: 'Context',
  create: 'Create collection',
  record: 'New record',
  grant: 'Grant access',
  copies: 'Import or back up context',
};

function Context({ panel, problem, close }: ContextProps) {
  const [shown, go] = useState<ContextPage>('main');
  const [chosen, choose] = useState<string | null>(null);
  const listed = panel?.listed() ?? [];
  const collection = listed.find(({ id }) => id === chosen) ?? listed[0] ?? null;
  const back = () => go('main');
  const done = (id?: string) => {
    if (id) choose(id);
    back();
  };
  return (
    <SheetPage
      id="contextHeading"
      title={TITLES[shown]}
      back={shown === 'main' ? undefined : back}
      close={close}
      closeId="contextClose"
    >
      <p id="contextStatus" class="hint" role="status">
        {panel?.status ?? problem}
      </p>
      {panel && (
        <fieldset id="contextFields" class="context-page" disabled={panel.isBusy}>
          {shown === 'main' && <Main panel={panel} collection={collection} choose={choose} go={go} />}
          {shown === 'create' && <CreateForm panel={panel} done={done} />}
          {shown === 'record' && collection && <RecordForm panel={panel} collection={collection} done={done} />}
          {shown === 'grant' && collection && <GrantForm panel={panel} collection={collection} done={done} />}
          {shown === 'copies' && <ContextCopies panel={panel} done={done} />}
        </fieldset>
      )}
    </SheetPage>
  );
}

type MainProps = {
  readonly panel: ContextPanel;
  readonly collection: ReturnType<ContextPanel['listed']>[number] | null;
  choose(id: string): void;
  go(page: ContextPage): void;
};

const Main = ({ panel, collection, choose, go }: MainProps) => (
  <>
    <div class="context">
      <div class="context-tools">
        {collection && (
          <select
            id="contextCollection"
            aria-label="Your collections"
            value={collection.id}
            onChange={({ currentTarget }) => choose(currentTarget.value)}
          >
            {panel.listed().map(({ id, title, scope }) => (
              <option key={id} value={id}>
                {title} · {scope}
              </option>
            ))}
          </select>
        )}
        <button class="with-icon" type="button" onClick={() => go('create')}>
          <Icon name="plus" />
          Create collection
        </button>
      </div>
      {collection ? (
        <>
          <Records key={collection.id} panel={panel} collection={collection} go={go} />
          <WhoMayRead panel={panel} collection={collection} grant={() => go('grant')} />
        </>
      ) : (
        <p id="contextEmpty">No collections here yet. Create one or import an access file below.</p>
      )}
    </div>
    <div class="rows">
      <button class="row" type="button" onClick={() => go('copies')}>
        <span class="row-title">{TITLES.copies}</span>
        <span class="row-end">
          <Icon name="chevron" />
        </span>
      </button>
    </div>
  </>
);

type RecordsProps = Pick<MainProps, 'panel' | 'go'> & { readonly collection: NonNullable<MainProps['collection']> };

function Records({ panel, collection, go }: RecordsProps) {
  const [query, search] = useState('');
  const nowMs = panel.now() * 1000;
  return (
    <section aria-label={collection.title}>
      <input
        id="contextQuery"
        type="search"
        placeholder="Search records"
        aria-label="Search records"
        maxLength={LONGEST_QUERY}
        onInput={({ currentTarget }) => search(currentTarget.value)}
      />
      <ul id="contextRecords" class="records">
        {panel.collections.read(collection.id, query).records.map(({ id, kind, text, source, author, observedAt }) => (
          <li key={id}>
            <span class="badge quiet">{kind}</span>
            <p dir="auto">{text}</p>
            <p class="hint" dir="auto">
              {source} · {panel.nameOf(author)}, {dayLabel(observedAt, nowMs)}
            </p>
          </li>
        ))}
      </ul>
      {collection.role === 'write' && (
        <button class="with-icon" type="button" onClick={() => go('record')}>
          <Icon name="plus" />
          New record
        </button>
      )}
    </section>
  );
}
