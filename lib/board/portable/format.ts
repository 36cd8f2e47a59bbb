import { hasExactly, isRecord, isWholeNumber } from '../../check.ts';
import { utf8 } from '../../crypto/bytes.ts';
import { isCalendarDate } from '../document/calendar-date.ts';
import { isPaper } from '../document/papers.ts';
import type { Paper } from '../view.ts';

/** A board as a file for other programs: everything that is written on it, without keys, members' rights and the contents of files. */
export type PortableBoardExport = {
  readonly format: typeof FORMAT;
  readonly version: typeof VERSION;
  /** When the file was written, in milliseconds, as all times here. */
  readonly exportedAt: number;
  readonly board: { readonly id: string; readonly name: string };
  readonly columns: readonly PortableColumn[];
  readonly labels: readonly PortableLabel[];
  readonly members: readonly PortableMember[];
  readonly cards: readonly PortableCard[];
};

type PortableColumn = {
  readonly id: string;
  readonly name: string;
  /** Where the column stands: keys are compared as text, and columns with equal keys by id. */
  readonly order: string;
  readonly isDone: boolean;
  readonly archived: boolean;
};

export type PortableLabel = {
  readonly id: string;
  readonly name: string;
  readonly color: string;
  readonly archived: boolean;
};

type PortableMember = { readonly id: string; readonly name: string };

export type PortableCard = {
  readonly id: string;
  readonly title: string;
  readonly description: string;
  /** The id of the column that holds the card. */
  readonly status: string;
  readonly order: string;
  /** The people who look after the card. They need not be among `members`. */
  readonly assignees: readonly string[];
  readonly labels: readonly string[];
  /** A day such as "2026-01-31". */
  readonly dueDate: string | null;
  readonly paper: Paper | null;
  readonly checklist: readonly PortableItem[];
  readonly history: readonly PortableHistoryEntry[];
  readonly files: readonly PortableFile[];
  readonly archived: boolean;
  readonly createdAt: number;
  readonly updatedAt: number;
};

export type PortableItem = {
  readonly id: string;
  readonly text: string;
  readonly done: boolean;
  readonly order: string;
};

export type PortableHistoryEntry = {
  readonly id: string;
  readonly author: string;
  readonly text: string;
  readonly at: number;
  readonly kind: 'comment' | 'activity';
};

type PortableFile = {
  readonly id: string;
  readonly name: string;
  readonly type: string;
  readonly size: number;
  readonly addedAt: number;
};

export const FORMAT = 'plosket-board-export';
export const VERSION = 1;

const ORDER_DIGITS = 8;

/** The limit for the whole text, in characters and in bytes. */
export const PORTABLE_EXPORT_MAX_BYTES = 10 * 1024 * 1024;

const LONGEST_NAME = 1000;
export const LONGEST_ORDER = 80;
const LONGEST_COLOUR = 80;
const LONGEST_MEMBER_NAME = 80;
const LONGEST_TITLE = 4000;
export const LONGEST_TEXT = 100_000;
const LONGEST_AUTHOR = 256;
const LONGEST_FILE_TYPE = 256;

export const MOST_COLUMNS = 64;
export const MOST_LABELS = 256;
const MOST_MEMBERS = 256;
const MOST_CARDS = 5000;
const MOST_ITEMS = 500;
const MOST_HISTORY = 1000;
const MOST_FILES = 100;

export const LAST_DATE_MS = 8.64e15;
const IDENTIFIER = /^[\w-]{1,80}$/;
const LONGEST_IDENTIFIER = 80;

/** Reads an exported board. Throws the reason at the first fault. */
export function parsePortableBoardExport(text: string): PortableBoardExport {
  if (!fitsExport(text)) throw refused('10 MiB byte limit');
  const whole = fieldsOf(parse(text), [
    'format',
    'version',
    'exportedAt',
    'board',
    'columns',
    'labels',
    'members',
    'cards',
  ]);
  if (whole.format !== FORMAT || whole.version !== VERSION) throw refused('format or version');
  const board = fieldsOf(whole.board, ['id', 'name']);
  const columns = readDistinct(whole.columns, MOST_COLUMNS, readColumn);
  if (columns.every(({ archived }) => archived)) throw refused('at least one live column is required');
  const labels = readDistinct(whole.labels, MOST_LABELS, readLabel);
  const members = readDistinct(whole.members, MOST_MEMBERS, readMember, 'duplicate members');
  const known = { columns: idsOf(columns), labels: idsOf(labels) };
  const cards = readDistinct(whole.cards, MOST_CARDS, (card) => readCard(card, known));
  return {
    format: FORMAT,
    version: VERSION,
    exportedAt: readTime(whole.exportedAt),
    board: { id: readIdentifier(board.id), name: readText(board.name) },
    columns,
    labels,
    members,
    cards,
  };
}

export const fitsExport = (text: string): boolean =>
  text.length <= PORTABLE_EXPORT_MAX_BYTES && utf8(text).length <= PORTABLE_EXPORT_MAX_BYTES;

/** The value of `order` where a list is numbered. The first place is 1. */
export const orderAt = (place: number): string => String(place).padStart(ORDER_DIGITS, '0');

function readColumn(value: unknown): PortableColumn {
  const { id, name, order, isDone, archived } = fieldsOf(value, ['id', 'name', 'order', 'isDone', 'archived']);
  return {
    id: readIdentifier(id),
    name: readText(name),
    order: readText(order, LONGEST_ORDER),
    isDone: readBoolean(isDone),
    archived: readBoolean(archived),
  };
}

function readLabel(value: unknown): PortableLabel {
  const { id, name, color, archived } = fieldsOf(value, ['id', 'name', 'color', 'archived']);
  return {
    id: readIdentifier(id),
    name: readText(name),
    color: readText(color, LONGEST_COLOUR),
    archived: readBoolean(archived),
  };
}

function readMember(value: unknown): PortableMember {
  const { id, name } = fieldsOf(value, ['id', 'name']);
  return { id: readIdentifier(id), name: readText(name, LONGEST_MEMBER_NAME) };
}

const CARD_FIELDS = [
  'id',
  'title',
  'description',
  'status',
  'order',
  'assignees',
  'labels',
  'dueDate',
  'paper',
  'checklist',
  'history',
  'files',
  'archived',
  'createdAt',
  'updatedAt',
] as const;

type Known = Readonly<Record<'columns' | 'labels', ReadonlySet<string>>>;

function readCard(value: unknown, known: Known): PortableCard {
  const card = fieldsOf(value, CARD_FIELDS);
  const status = readIdentifier(card.status);
  const labels = readArray(card.labels, MOST_LABELS, readIdentifier);
  const assignees = readArray(card.assignees, MOST_MEMBERS, readIdentifier);
  if (!known.columns.has(status) || !labels.every((label) => known.labels.has(label))) {
    throw refused('unresolved column or label');
  }
  if (hasRepeats(labels) || hasRepeats(assignees)) throw refused('duplicate label or assignee');
  const dueDate = card.dueDate === null ? null : readDate(card.dueDate);
  const { paper } = card;
  if (paper !== null && !isPaper(paper)) throw refused('paper colour');
  return {
    id: readIdentifier(card.id),
    title: readText(card.title, LONGEST_TITLE),
    description: readText(card.description, LONGEST_TEXT),
    status,
    order: readText(card.order, LONGEST_ORDER),
    assignees,
    labels,
    dueDate,
    paper,
    checklist: readDistinct(card.checklist, MOST_ITEMS, readItem),
    history: readDistinct(card.history, MOST_HISTORY, readHistoryEntry),
    files: readDistinct(card.files, MOST_FILES, readFile),
    archived: readBoolean(card.archived),
    createdAt: readTime(card.createdAt),
    updatedAt: readTime(card.updatedAt),
  };
}

function readItem(value: unknown): PortableItem {
  const { id, text, done, order } = fieldsOf(value, ['id', 'text', 'done', 'order']);
  return {
    id: readIdentifier(id),
    text: readText(text, LONGEST_TITLE),
    done: readBoolean(done),
    order: readText(order, LONGEST_ORDER),
  };
}

function readHistoryEntry(value: unknown): PortableHistoryEntry {
  const { id, author, text, at, kind } = fieldsOf(value, ['id', 'author', 'text', 'at', 'kind']);
  if (kind !== 'comment' && kind !== 'activity') throw refused('history kind');
  return {
    id: readIdentifier(id),
    author: readText(author, LONGEST_AUTHOR),
    text: readText(text, LONGEST_TEXT),
    at: readTime(at),
    kind,
  };
}

function readFile(value: unknown): PortableFile {
  const { id, name, type, size, addedAt } = fieldsOf(value, ['id', 'name', 'type', 'size', 'addedAt']);
  return {
    id: readIdentifier(id),
    name: readText(name),
    type: readText(type, LONGEST_FILE_TYPE),
    size: readCount(size),
    addedAt: readTime(addedAt),
  };
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    throw refused('JSON');
  }
}

function fieldsOf<Name extends string>(value: unknown, names: readonly Name[]): Readonly<Record<Name, unknown>> {
  if (!isRecord(value)) throw refused('expected an object');
  if (!hasExactly(value, names)) throw refused('unexpected or missing fields');
  return value as Readonly<Record<Name, unknown>>;
}

function readArray<T>(value: unknown, most: number, read: (entry: unknown) => T): readonly T[] {
  if (!Array.isArray(value) || value.length > most) throw refused('array limit');
  return value.map((entry) => read(entry));
}

function readDistinct<T extends { readonly id: string }>(
  value: unknown,
  most: number,
  read: (entry: unknown) => T,
  otherwise = 'duplicate IDs',
): readonly T[] {
  const entries = readArray(value, most, read);
  if (idsOf(entries).size < entries.length) throw refused(otherwise);
  return entries;
}

function readText(value: unknown, longest = LONGEST_NAME): string {
  if (typeof value !== 'string' || value.length > longest) throw refused('string limit');
  return value;
}

function readIdentifier(value: unknown): string {
  const text = readText(value, LONGEST_IDENTIFIER);
  if (!IDENTIFIER.test(text)) throw refused('identifier');
  return text;
}

function readDate(value: unknown): string {
  const text = readText(value, 'YYYY-MM-DD'.length);
  if (!isCalendarDate(text)) throw refused('date');
  return text;
}

function readBoolean(value: unknown): boolean {
  if (typeof value !== 'boolean') throw refused('boolean');
  return value;
}

function readCount(value: unknown): number {
  if (!isWholeNumber(value) || value < 0) throw refused('non-negative integer');
  return value;
}

function readTime(value: unknown): number {
  const time = readCount(value);
  if (time > LAST_DATE_MS) throw refused('timestamp range');
  return time;
}

const idsOf = (entries: readonly { readonly id: string }[]): ReadonlySet<string> =>
  new Set(entries.map(({ id }) => id));

const hasRepeats = (ids: readonly string[]): boolean => new Set(ids).size < ids.length;

const refused = (reason: string) => new Error(`Invalid board export: ${reason}`);
