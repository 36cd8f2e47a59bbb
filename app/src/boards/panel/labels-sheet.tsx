import { openSheet } from '../../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../../lib/ui/sheet-page.tsx';
import type { BoardChats } from '../board-chats.ts';
import type { BoardContext, BoardScope } from '../board-contexts.ts';

export type LabelsNeeds = {
  readonly life: { readonly signal: AbortSignal };
  readonly chats: Pick<BoardChats, 'projects' | 'rooms'>;
  readonly context: BoardContext;
  save(context: BoardContext): void;
};

/** Asks to which project and chat a board belongs. */
export function openLabelsSheet(document: Document, { life, chats, context, save }: LabelsNeeds): void {
  openSheet(document, {
    id: 'boardLabels',
    label: 'boardLabelsTitle',
    life,
    view(sheet) {
      // what is not offered any more is not chosen either
      let project = chats.projects().find(({ id }) => id === context.project?.id);
      let room = chats.rooms(project?.id).find(({ id }) => id === context.room?.id);

      const submit = (event: SubmitEvent) => {
        event.preventDefault();
        const { boardId, boardName } = context;
        save({ boardId, boardName, ...(project && { project }), ...(room && { room }) });
        sheet.close();
      };
      return () => (
        <form onSubmit={submit}>
          <SheetPage
            id="boardLabelsTitle"
            title={`Where ${context.boardName} belongs`}
            close={() => sheet.close()}
            buttons={
              <button class="primary" type="submit">
                Use these labels
              </button>
            }
          >
            <Choice
              id="boardsProject"
              label="Project"
              none="No project"
              scopes={chats.projects()}
              chosen={project}
              choose={(next) => {
                project = next;
                if (!chats.rooms(next?.id).some(({ id }) => id === room?.id)) room = undefined;
                sheet.redraw();
              }}
            />
            <Choice
              id="boardsRoom"
              label="Chat"
              none="No linked chat"
              scopes={chats.rooms(project?.id)}
              chosen={room}
              choose={(next) => {
                room = next;
                sheet.redraw();
              }}
            />
            <p class="hint">Cards of this board can be handed to agents in its chat. Nobody else gets the board.</p>
          </SheetPage>
        </form>
      );
    },
  });
}

type ChoiceProps = {
  readonly id: string;
  readonly label: string;
  readonly none: string;
  readonly scopes: readonly BoardScope[];
  readonly chosen: BoardScope | undefined;
  choose(scope: BoardScope | undefined): void;
};

const Choice = ({ id, label, none, scopes, chosen, choose }: ChoiceProps) => (
  <div class="field">
    <label for={id}>{label}</label>
    <select
      id={id}
      value={chosen?.id ?? ''}
      onChange={({ currentTarget }) => choose(scopes.find((scope) => scope.id === currentTarget.value))}
    >
      <option value="">{none}</option>
      {scopes.map((scope) => (
        <option key={scope.id} value={scope.id}>
          {scope.name}
        </option>
      ))}
    </select>
  </div>
);
