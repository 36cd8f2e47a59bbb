import { isFiniteNumber, isRecord, isWholeNumber } from '../../check.ts';
import { parseJson } from '../../parse-json.ts';
import { isCalendarDate } from '../document/calendar-date.ts';
import {
  FORMAT,
  fitsExport,
  orderAt,
  type PortableBoardExport,
  type PortableCard,
  type PortableHistoryEntry,
  type PortableItem,
  type PortableLabel,
  parsePortableBoardExport,
  VERSION,
} from './format.ts';

export type ConvertedBoard = {
  readonly source: PortableBoardExport;
  /** What does not come along, as sentences for the person. */
  readonly warnings: readonly string[];
};

type Fields = Readonly<Record<string, unknown>>;
type Entry = { readonly id: string; readonly fields: Fields };
type Warn = (warning: string) => void;

const ALWAYS_LOST = [
  'Trello permissions, automation, custom fields, Power-Ups, covers and background settings are not imported.',
  'Comments are limited to actions present in this export; Trello board JSON may include only its 1,000 most recent actions.',
  'Member IDs and names are source labels only. No Trello member is invited or granted access.',
  'Attachments remain file metadata only. Links are never fetched; raw file contents require a separate file bundle.',
  'Creation timestamps not recorded in the source are shown as unknown (0). Imported history is not authenticated.',
];
const WAS_CLOSED = 'The source board is closed. Its new Plosket copy will be private and editable.';
const OTHER_COLOURS = 'Trello label colours are mapped to the closest Plosket colour.';
const NO_TIMES =
  'Due timestamps are converted to their written date. Time-of-day and timezone scheduling are not retained.';
const NO_STARTS = 'Start dates are not imported. Calendar placement uses due dates only.';
const NO_DONE = 'Trello dueComplete is not interpreted as a Done column. Check the imported card status.';
const NAMELESS = 'Some assigned source members have no name in this export; their source IDs are shown for mapping.';
const PLAIN_ITEMS = 'Checklist item due dates and assignments are not imported.';

const COLOURS: ReadonlyMap<string, string> = new Map([
  ['yellow', 'yellow'],
  ['red', 'red'],
  ['pink', 'red'],
  ['orange', 'amber'],
  ['green', 'green'],
  ['lime', 'green'],
  ['blue', 'blue'],
  ['sky', 'blue'],
  ['purple', 'violet'],
  ['black', 'violet'],
]);
const NO_COLOUR = 'yellow';
/** Each colour also comes darker and lighter. */
const SHADE = /_(dark|light)$/;

const MOST = {
  lists: 64,
  labels: 256,
  members: 256,
  checklists: 5000,
  actions: 10_000,
  cards: 5000,
  checklistsOfCard: 500,
  checkItems: 500,
  attachments: 100,
  ids: 256,
};

const LONGEST_NAME = 1000;
const LONGEST_TITLE = 4000;
const LONGEST_TEXT = 100_000;
const LONGEST_MEMBER_NAME = 80;
const LONGEST_FILE_TYPE = 256;
const LONGEST_TIME = 80;
const DATE_LENGTH = 'YYYY-MM-DD'.length;

const IDENTIFIER = /^[\w-]{1,80}$/;

/** Reads what Trello exports of a board. Throws the reason at the first thing that is not as it must be. */
export function convertTrelloBoard(text: string): ConvertedBoard {
  if (!fitsExport(text)) throw refused('10 MiB byte limit');
  const json = parseJson(text);
  if (json === undefined) throw refused('JSON');
  const board = readFields(json);
  const warnings = new Set(ALWAYS_LOST);
  const warn: Warn = (warning) => void warnings.add(warning);
  if (readFlag(board.closed)) warn(WAS_CLOSED);

  const lists = inOrder(readEntries(board.lists, MOST.lists));
  const labels = readEntries(board.labels ?? [], MOST.labels);
  const members = readEntries(board.members ?? [], MOST.members);
  const checklists = readEntries(board.checklists ?? [], MOST.checklists);
  const actions = readEntries(board.actions ?? [], MOST.actions);
  if (lists.every(({ fields }) => readFlag(fields.closed))) throw refused('at least one open list is required');

  const columns = lists.map(({ id, fields }, index) => ({
    id,
    name: readText(fields.name, LONGEST_NAME),
    order: orderAt(index + 1),
    isDone: false,
    archived: readFlag(fields.closed),
  }));
  const convertedLabels = labels.map((label) => readLabel(label, warn));
  const comments = new Map<string, PortableHistoryEntry[]>();
  for (const action of actions.filter(({ fields }) => fields.type === 'commentCard')) {
    const { card, entry } = readComment(action);
    comments.set(card, [...(comments.get(card) ?? []), entry]);
  }
  const known: KnownOfBoard = {
    archivedColumns: new Map(columns.map(({ id, archived }) => [id, archived])),
    members: new Set(members.map(({ id }) => id)),
    checklists: new Map(checklists.map(({ id, fields }) => [id, fields])),
    comments,
  };
  const cards = inOrder(readEntries(board.cards, MOST.cards)).map((card, index) =>
    readCard(card, orderAt(index + 1), known, warn),
  );
  const source: PortableBoardExport = {
    format: FORMAT,
    version: VERSION,
    exportedAt: 0,
    board: { id: `trello-${readId(board.id)}`, name: readText(board.name, LONGEST_NAME) },
    columns,
    labels: convertedLabels,
    members: members.map(({ id, fields }) => ({
      id,
      name: readText(fields.fullName || fields.username || id, LONGEST_MEMBER_NAME),
    })),
    cards,
  };
  return { source: parsePortableBoardExport(JSON.stringify(source)), warnings: [...warnings] };
}

type KnownOfBoard = {
  readonly archivedColumns: ReadonlyMap<string, boolean>;
  readonly members: ReadonlySet<string>;
  readonly checklists: ReadonlyMap<string, Fields>;
  /** The comments of each card. */
  readonly comments: ReadonlyMap<string, readonly PortableHistoryEntry[]>;
};

function readLabel({ id, fields }: Entry, warn: Warn): PortableLabel {
  const trelloColour = readText(fields.color || NO_COLOUR, LONGEST_NAME);
  const color = COLOURS.get(trelloColour.replace(SHADE, '')) ?? NO_COLOUR;
  if (color !== trelloColour) warn(OTHER_COLOURS);
  return { id, name: readText(fields.name || trelloColour, LONGEST_NAME), color, archived: false };
}

function readComment({ id, fields }: Entry): { readonly card: string; readonly entry: PortableHistoryEntry } {
  const data = readFields(fields.data);
  return {
    card: readId(readFields(data.card).id),
    entry: {
      id,
      author: readAuthor(fields.memberCreator),
      text: readText(data.text, LONGEST_TEXT),
      at: readTime(fields.date),
      kind: 'comment',
    },
  };
}

function readAuthor(creator: unknown): string {
  if (!creator) return 'Unknown Trello author';
  const { fullName, id } = readFields(creator);
  return `${readText(fullName || 'Unknown', LONGEST_MEMBER_NAME)} (${readId(id)})`;
}

function readCard({ id, fields }: Entry, order: string, known: KnownOfBoard, warn: Warn): PortableCard {
  const status = readId(fields.idList);
  const isColumnArchived = known.archivedColumns.get(status);
  if (isColumnArchived === undefined) throw refused('card list reference');
  const dueDate = readDue(fields.due, warn);
  if (fields.start) warn(NO_STARTS);
  if (fields.dueComplete === true) warn(NO_DONE);
  const labels = fields.idLabels ?? readEntries(fields.labels ?? [], MOST.ids).map((label) => label.id);
  const assignees = readIds(fields.idMembers ?? [], MOST.ids);
  if (!assignees.every((member) => known.members.has(member))) warn(NAMELESS);
  return {
    id,
    title: readText(fields.name, LONGEST_TITLE),
    description: readText(fields.desc ?? '', LONGEST_TEXT),
    status,
    order,
    assignees,
    labels: readIds(labels, MOST.ids),
    dueDate,
    paper: null,
    checklist: readChecklists(id, fields.idChecklists, known, warn),
    history: (known.comments.get(id) ?? []).toSorted((a, b) => a.at - b.at),
    files: readEntries(fields.attachments ?? [], MOST.attachments).map(readFile),
    archived: readFlag(fields.closed) || isColumnArchived,
    createdAt: 0,
    updatedAt: readTime(fields.dateLastActivity),
  };
}

function readDue(due: unknown, warn: Warn): string | null {
  if (due === undefined || due === null) return null;
  const isDate =
    typeof due === 'string' &&
    due.length <= LONGEST_TIME &&
    isCalendarDate(due.slice(0, DATE_LENGTH)) &&
    !Number.isNaN(Date.parse(due));
  if (!isDate) throw refused('due date');
  if (due.length !== DATE_LENGTH) warn(NO_TIMES);
  return due.slice(0, DATE_LENGTH);
}

/** A card here has one checklist. */
function readChecklists(card: string, ids: unknown, { checklists }: KnownOfBoard, warn: Warn): readonly PortableItem[] {
  const items = readIds(ids ?? [], MOST.checklistsOfCard).flatMap((id) => {
    const checklist = checklists.get(id);
    if (checklist?.idCard !== card) throw refused('checklist reference');
    const name = readText(checklist.name, LONGEST_NAME);
    return inOrder(readEntries(checklist.checkItems, MOST.checkItems)).map((item) => {
      const { state, due, idMember } = item.fields;
      if (state !== 'complete' && state !== 'incomplete') throw refused('checklist state');
      if (due || idMember) warn(PLAIN_ITEMS);
      const text = `${name}: ${readText(item.fields.name, LONGEST_TITLE)}`;
      return { id: `${id}_${item.id}`, text, done: state === 'complete' };
    });
  });
  return items.map(({ id, text, done }, index) => ({ id, text, done, order: orderAt(index + 1) }));
}

function readFile({ id, fields }: Entry) {
  // links have none
  const size = fields.bytes ?? 0;
  if (!isWholeNumber(size) || size < 0) throw refused('file size');
  return {
    id,
    name: readText(fields.name, LONGEST_NAME),
    type: readText(fields.mimeType || 'application/octet-stream', LONGEST_FILE_TYPE),
    size,
    addedAt: readTime(fields.date),
  };
}

function readEntries(value: unknown, most: number): readonly Entry[] {
  if (!Array.isArray(value) || value.length > most) throw refused('array limit');
  const entries = value.map((each) => {
    const fields = readFields(each);
    return { id: readId(fields.id), fields };
  });
  if (new Set(entries.map(({ id }) => id)).size < entries.length) throw refused('duplicate ID');
  return entries;
}

function readIds(value: unknown, most: number): readonly string[] {
  if (!Array.isArray(value) || value.length > most) throw refused('ID array');
  return value.map(readId);
}

function readFields(value: unknown): Fields {
  if (!isRecord(value)) throw refused('object');
  return value;
}

function readId(value: unknown): string {
  if (typeof value !== 'string' || !IDENTIFIER.test(value)) throw refused('ID');
  return value;
}

function readText(value: unknown, longest: number): string {
  if (typeof value !== 'string' || value.length > longest) throw refused('text limit');
  return value;
}

function readFlag(value: unknown): boolean {
  const flag = value ?? false;
  if (typeof flag !== 'boolean') throw refused('boolean');
  return flag;
}

function readTime(value: unknown): number {
  if (value === undefined || value === null) return 0;
  const time = typeof value === 'string' && value.length <= LONGEST_TIME ? Date.parse(value) : Number.NaN;
  if (!(time >= 0)) throw refused('timestamp');
  return time;
}

function inOrder(entries: readonly Entry[]): readonly Entry[] {
  const placed = entries.map((entry) => {
    const { pos } = entry.fields;
    if (!isFiniteNumber(pos)) throw refused('position');
    return { entry, pos };
  });
  placed.sort((a, b) => a.pos - b.pos || a.entry.id.localeCompare(b.entry.id, 'en'));
  return placed.map(({ entry }) => entry);
}

const refused = (reason: string) => new Error(`Invalid Trello export: ${reason}`);
