/** An open board as screens see it. All of it is a plain copy: changing it changes nothing on the board. */
export type BoardView = {
  readonly boardId: string;
  /** A text that changes whenever the content of the board or its key has changed. */
  readonly activityKey: string;
  readonly name: string;
  /** The names that this board shows for people, by their public keys. */
  readonly memberNames: Readonly<Record<string, string>>;
  /** The ids of the example cards that are still on a new board. */
  readonly starterCardIds: readonly string[];
  /** This list and the next two include what is archived. */
  readonly columns: readonly ColumnSnapshot[];
  readonly labels: readonly LabelSnapshot[];
  readonly records: readonly CardSnapshot[];
  readonly views: readonly ViewSnapshot[];
  readonly status: BoardStatus;
  /** True as long as only this device has the board. */
  readonly localOnly: boolean;
  /** How far sharing has come. Only on the device that made the board. */
  readonly creationPhase?: CreationPhase;
  /** Why the last change was not kept. */
  readonly error?: string;
  /** The disk is full. The last change stands on the board, and is stored as soon as there is space. */
  readonly hasNoSpace?: true;
  readonly holdReason?: WriterHold;
  readonly closing?: true;
  /** The keeper has asked for another key, which does not hold yet. */
  readonly changingKey?: true;
  readonly hasUndo: boolean;
  readonly hasRedo: boolean;
  readonly replaced: readonly ReplacedChange[];
  readonly ended?: EndedBoard;
};

export type BoardStatus = 'saved' | 'saving' | 'held' | 'read-only' | 'error';

/** The steps in which a new board is shared. A board goes through all of them, in this order. */
export type CreationPhase = 'stash-pending' | 'relay-pending' | 'seed-pending' | 'ready';

/** Why this device may not write on the board for now. */
export type WriterHold = 'last-id-catchup' | 'voided-last-id' | 'counter-exhausted';

/** A value that this person wrote on a card, and that another member replaced at the same time. */
export type ReplacedChange = {
  readonly id: number;
  readonly recordId: string;
  readonly field: 'title' | 'description' | 'dueDate' | 'status';
  readonly mine: unknown;
  readonly theirs: unknown;
};

/** How a board ended for this device. */
export type EndedBoard = {
  readonly kind: 'closed' | 'keeper-removed' | 'removed' | 'left-out';
  readonly epoch: number;
  readonly rekeyId: string;
  readonly rekeyCreatedAt: number;
  /** When the board ended, in whole seconds. */
  readonly at: number;
  /** How many changes of this device reached no relay. */
  readonly unsentChanges: number;
  /** Whether the person chose to keep the board for reading. */
  readonly acknowledged: boolean;
};

export type ColumnSnapshot = {
  readonly id: string;
  readonly name: string;
  /** Where the column stands: keys are compared as text, and columns with equal keys by id. */
  readonly order: string;
  /** Whether cards in this column count as done. */
  readonly isDone: boolean;
  readonly archived: boolean;
  /** How many cards of the column are still to be read while the board is being opened. */
  readonly unread?: number;
};

export type LabelSnapshot = {
  readonly id: string;
  readonly name: string;
  readonly color: string;
  readonly archived: boolean;
};

export type ViewSnapshot = {
  readonly id: string;
  readonly type: string;
  readonly name: string;
};

export type CardSnapshot = {
  readonly id: string;
  readonly title: string;
  readonly description: string;
  /** The id of the column that holds the card. */
  readonly status: string;
  readonly order: string;
  /** The public keys of the people who look after the card. */
  readonly assignees: readonly string[];
  readonly labels: readonly string[];
  /** A day such as "2026-01-31". */
  readonly dueDate: string | null;
  readonly paper: Paper | null;
  readonly checklist: readonly ChecklistItemSnapshot[];
  readonly comments: readonly CommentSnapshot[];
  /** The newest entries of the card's history, the oldest of them first. */
  readonly activity: readonly ActivityEntry[];
  readonly attachments: readonly AttachmentReference[];
  readonly archived: boolean;
  /** When the card was made, in milliseconds, as all times on a board. */
  readonly createdAt: number;
  readonly updatedAt: number;
};

export type Paper = 'yellow' | 'pink' | 'orange' | 'green' | 'blue' | 'purple';

export type ChecklistItemSnapshot = {
  readonly id: string;
  readonly text: string;
  readonly done: boolean;
  readonly order: string;
};

export type CommentSnapshot = {
  readonly id: string;
  readonly authorPubkey: string;
  readonly text: string;
  readonly createdAt: number;
};

export type ActivityEntry = {
  readonly id: string;
  readonly authorPubkey: string;
  readonly text: string;
  readonly createdAt: number;
};

/** A file on a card: where it lies, sealed, and what opens it. */
export type AttachmentReference = {
  readonly id: string;
  readonly hash: string;
  readonly key: string;
  readonly name: string;
  readonly type: string;
  readonly size: number;
  readonly encryptedSize: number;
  readonly servers: readonly string[];
  readonly addedAt: number;
};
