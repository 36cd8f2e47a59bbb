/** An open board as screens see it. Plain copies: changing them changes nothing in the board. */
export type BoardView = {
  readonly boardId: string;
  /** Another one whenever what is on the board has changed, or its key. */
  readonly activityKey: string;
  readonly name: string;
  /** By public key: names that this board shows for people. */
  readonly memberNames: Readonly<Record<string, string>>;
  /** The examples of a new board that are still on it. */
  readonly starterCardIds: readonly string[];
  /** Archived ones are in all of these lists. */
  readonly columns: readonly ColumnSnapshot[];
  readonly labels: readonly LabelSnapshot[];
  readonly records: readonly CardSnapshot[];
  readonly views: readonly ViewSnapshot[];
  readonly status: BoardStatus;
  /** True for a board that lies on this device alone. */
  readonly localOnly: boolean;
  /** Only on the device that made the board. */
  readonly creationPhase?: CreationPhase;
  /** Why the last change was not kept. */
  readonly error?: string;
  readonly holdReason?: WriterHold;
  readonly closing?: true;
  readonly hasUndo: boolean;
  readonly hasRedo: boolean;
  readonly replaced: readonly ReplacedChange[];
  readonly ended?: EndedBoard;
};

export type BoardStatus = 'saved' | 'saving' | 'held' | 'read-only' | 'error';

/** In their order. None is left out. */
export type CreationPhase = 'stash-pending' | 'relay-pending' | 'seed-pending' | 'ready';

/** Why this device may not write on the board for now. */
export type WriterHold = 'last-id-catchup' | 'voided-last-id' | 'counter-exhausted';

/** What this person wrote on a card, and somebody else wrote over at the same time. */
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
  /** Whole seconds. */
  readonly at: number;
  /** How many changes reached nobody. */
  readonly unsentChanges: number;
  /** The person chose to keep the board for reading. */
  readonly acknowledged: boolean;
};

export type ColumnSnapshot = {
  readonly id: string;
  readonly name: string;
  /** Compared as text. Equal ones are ordered by id. */
  readonly order: string;
  /** Cards in it count as done. */
  readonly isDone: boolean;
  readonly archived: boolean;
  /** How many of its cards are still to be read. Only while the board is being opened. */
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
  /** The column that holds it. */
  readonly status: string;
  readonly order: string;
  /** Public keys. */
  readonly assignees: readonly string[];
  readonly labels: readonly string[];
  /** Such as "2026-01-31". */
  readonly dueDate: string | null;
  readonly paper: Paper | null;
  readonly checklist: readonly ChecklistItemSnapshot[];
  readonly comments: readonly CommentSnapshot[];
  /** The newest entries, oldest first. */
  readonly activity: readonly ActivityEntry[];
  readonly attachments: readonly AttachmentReference[];
  readonly archived: boolean;
  /** Milliseconds, as all times on a board. */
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
