import type { CardSnapshot } from './view.ts';

/** Everything that a person can change on a board, one edit each. Files come to a card by a finished upload alone. */
export type BoardCommand =
  | { readonly type: 'setName'; readonly name: string }
  | { readonly type: 'setMemberName'; readonly pubkey: string; readonly name: string }
  | { readonly type: 'removeStarterCards' | 'undo' | 'redo' }
  | { readonly type: 'addColumn'; readonly name: string; readonly options?: NewColumn }
  | { readonly type: 'renameColumn'; readonly id: string; readonly name: string }
  | ({ readonly type: 'reorderColumn'; readonly id: string } & Place)
  | { readonly type: 'setColumnDone'; readonly id: string; readonly isDone: boolean }
  | { readonly type: 'archiveColumn' | 'archiveColumnWithCards'; readonly id: string }
  | { readonly type: 'addLabel'; readonly name: string; readonly color: string }
  | { readonly type: 'updateLabel'; readonly id: string; readonly name: string; readonly color: string }
  | { readonly type: 'archiveLabel'; readonly id: string }
  | { readonly type: 'createRecord'; readonly input: NewCard }
  /** Makes a card, and those of its labels that do not exist yet. */
  | { readonly type: 'quickCreateRecord'; readonly input: NewCard; readonly newLabels: readonly string[] }
  | { readonly type: 'updateRecordFields'; readonly id: string; readonly patch: CardPatch }
  | ({ readonly type: 'moveRecord'; readonly id: string; readonly toColumn: string } & Place)
  | { readonly type: 'archiveRecord' | 'unarchiveRecord' | 'restoreRecord' | 'deleteRecord'; readonly id: string }
  | { readonly type: 'addAssignee' | 'removeAssignee'; readonly id: string; readonly pubkey: string }
  | { readonly type: 'addRecordLabel' | 'removeRecordLabel'; readonly id: string; readonly labelId: string }
  | ({ readonly type: 'checklistAdd'; readonly recordId: string; readonly text: string } & Partial<Place>)
  | ({ readonly type: 'checklistReorder'; readonly recordId: string; readonly itemId: string } & Place)
  | { readonly type: 'checklistToggle' | 'checklistDelete'; readonly recordId: string; readonly itemId: string }
  | { readonly type: 'addComment'; readonly recordId: string; readonly authorPubkey: string; readonly text: string }
  | { readonly type: 'removeAttachment'; readonly recordId: string; readonly id: string };

/** The two neighbours between which something is put, by their ids. */
export type Place = {
  readonly before: string | null;
  readonly after: string | null;
};

export type NewColumn = Partial<Place> & {
  readonly id?: string;
  readonly isDone?: boolean;
};

export type NewCard = Partial<Place> & {
  readonly id?: string;
  /** The present time in milliseconds. */
  readonly now?: number;
  /** The id of the column. */
  readonly status: string;
  readonly title: string;
  readonly assignees?: readonly string[];
  readonly labels?: readonly string[];
  readonly dueDate?: string | null;
  /** Whether the card is an example on a new board. */
  readonly starter?: boolean;
};

export type CardPatch = Partial<Pick<CardSnapshot, 'title' | 'description' | 'dueDate' | 'paper'>>;
