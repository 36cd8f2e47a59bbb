import { openSheet } from '../../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../../lib/ui/sheet-page.tsx';
import type { BoardChats } from '../board-chats.ts';
import type { BoardContext, BoardScope } from '../board-contexts.ts';

export type LabelsNeeds = {
  readonly life: { readonly signal: AbortSignal };
  readonly chats: Pick<BoardChats, 'projects' | 'rooms'>;
  readonly context: BoardContext;
  /** The person wants to take a card to a chat, for which the board has to belong to one. */
  readonly needsChat: boolean;
  save(context: BoardContext): void;
  /** Called after `save` as well. */
  closed(): void;
};

const CHOOSE_CHAT = 'Choose the chat to which the card goes. This board belongs to it from then on.';
const NO_CHATS = 'You have no chat yet that stays. Create one, then take the card there.';

/** Asks to which project and chat a board belongs. */
export function openLabelsSheet(
  document: Document,
  { life, chats, context, needsChat, save, closed }: LabelsNeeds,
): void {
  openSheet(document, {
    id: 'boardLabels',
    label: 'boardLabelsTitle',
    ...(needsChat && { focus: '#boardsRoom' }),
    life,
    view(sheet) {
      sheet.onClose(closed);
      // what is not offered any more is not chosen either
      let project = chats.projects().find(({ id }) => id === context.project?.id);
      const rooms = chats.rooms(project?.id);
      let room = rooms.find(({ id }) => id === context.room?.id);
      if (needsChat && rooms.length === 1) [room] = rooms;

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
            {needsChat && <p>{chats.rooms().length > 0 ? CHOOSE_CHAT : NO_CHATS}</p>}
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
              isRequired={needsChat}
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
  readonly isRequired?: boolean;
  choose(scope: BoardScope | undefined): void;
};

const Choice = ({ id, label, none, scopes, chosen, isRequired = false, choose }: ChoiceProps) => (
  <div class="field">
    <label for={id}>{label}</label>
    <select
      id={id}
      value={chosen?.id ?? ''}
      required={isRequired}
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
