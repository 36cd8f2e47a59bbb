import { isHexKey, isRecord, readHexKey } from '../check.ts';
import { readEvent } from '../nostr/event.ts';
import { parseJson } from '../parse-json.ts';
import { canonicalChannels } from '../room/access/signed-lists.ts';
import { MAX_DISPLAY_NAME_LENGTH, sanitiseDisplayName } from '../room/names.ts';
import { parseAgentActions } from './agent-actions.ts';
import { readLogoOperation } from './logo-image.ts';
import { MAX_TEXT_LENGTH } from './message.ts';
import {
  firstOf,
  listOf,
  optional,
  type Reader,
  readCount,
  readFlag,
  type Shaped,
  shape,
  textOf,
} from './record-shape.ts';

/* The messages that the programs of a room send each other on its control channel, with one operation each. Every member can send any of them: the code that acts on an operation checks its sender, and the signature of a signed one (`signed-statements.ts`). */

const MOST_AGENTS = 12;
const readAgentId = textOf(32, /^[a-z0-9][a-z0-9_-]*$/);
const readId = textOf(32, /^[0-9a-f]{32}$/);
const readRequestId = textOf(64, /^[a-z0-9][a-z0-9_-]*$/i);
const readVerdict = textOf(32, /^[a-z0-9][a-z0-9 _-]*$/i);
const readMoment: Reader<number> = (value) => readCount(value) || null;
const readCanonicalKey: Reader<string> = (value) => (isHexKey(value) ? value : null);
const readSignature: Reader<string> = (value) => textOf(128, /^[0-9a-f]{128}$/i)(value)?.toLowerCase() ?? null;
const CAPTURES = ['audio', 'gallery', 'speaker', 'screen-camera'] as const;
/** The media that a recording of a call contains. */
export type Capture = (typeof CAPTURES)[number];
const readCapture: Reader<Capture> = (value) => CAPTURES.find((capture) => capture === value) ?? null;
const readYes: Reader<true> = (value) => value === true || null;
/** Other programs may write `false` instead of leaving the field out. */
const readMaybe: Reader<true | undefined> = (value) => value === true || undefined;

const readKeys: Reader<readonly string[]> = (value) => {
  const keys = listOf(readHexKey, 0, Number.POSITIVE_INFINITY)(value);
  return keys && [...new Set(keys)];
};
const atMost =
  <Item>(most: number, read: Reader<readonly Item[]>): Reader<readonly Item[]> =>
  (value) => {
    const items = read(value);
    return items && items.length <= most ? items : null;
  };

const readChannels: Reader<readonly string[]> = (value) => {
  try {
    return canonicalChannels(listOf(textOf(64), 0, 32)(value) ?? [null]);
  } catch {
    return null;
  }
};

const readRoomName: Reader<string> = (value) =>
  typeof value === 'string' && [...value].length <= MAX_DISPLAY_NAME_LENGTH ? sanitiseDisplayName(value) : null;

const readModels: Reader<readonly Shaped<typeof MODEL>[]> = (value) => {
  const models = listOf(shape(MODEL), 0, 8)(value);
  return models && new Set(models.map(({ id }) => id)).size === models.length ? models : null;
};
const MODEL = { id: readAgentId, label: textOf(64, /^[^\t\r\n]*$/) };

const readEventOf = (kind: number) => (value: unknown) => {
  const event = isRecord(value) && Object.keys(value).length === 7 ? readEvent(value) : null;
  return event?.kind === kind ? event : null;
};
/** The event with which a person allows a device to use one of the group's computers. */
const readGrant = readEventOf(27541);

const AGENT = {
  id: readAgentId,
  name: textOf(64),
  description: optional(textOf(140)),
  listens: readMaybe,
  actions: optional(parseAgentActions),
  models: optional(readModels),
};
const RUNNING_AGENT = {
  id: readAgentId,
  name: textOf(64),
  since: (value: unknown) => (Number.isFinite(value) ? Number(value) : null),
  participant: optional(readHexKey),
};

const OPERATIONS = {
  name: { name: readRoomName, id: readId, at: readMoment, carried: optional(readYes) },
  /** Asks agents for the actions that they offer. */
  'catalogue?': {},
  catalogue: {
    host: readHexKey,
    name: (value: unknown) => textOf(64)(value) ?? 'Agent host',
    agents: firstOf(shape(AGENT), MOST_AGENTS),
    running: firstOf(shape(RUNNING_AGENT), MOST_AGENTS),
  },
  invite: { host: readHexKey, agent: readAgentId },
  dismiss: { host: readHexKey, agent: readAgentId },
  invited: { host: readHexKey, agent: readAgentId, name: textOf(64), participant: optional(readHexKey) },
  dismissed: { host: readHexKey, agent: readAgentId, name: textOf(64), reason: optional(textOf(140)) },
  error: { host: readHexKey, message: textOf(140), agent: optional(readAgentId) },

  admins: {
    host: readHexKey,
    admins: (value: unknown): readonly string[] | null => atMost(32, readKeys)(value)?.toSorted() ?? null,
    epoch: readCount,
    sig: readSignature,
  },
  channel: { name: (value: unknown) => readChannels([value])?.[0] ?? null, open: readFlag },
  channels: { host: readHexKey, channels: readChannels, epoch: readCount, sig: readSignature },
  relays: { relays: listOf(textOf(256), 1, 8), version: readCount, sig: readSignature },
  storage: { nodes: listOf(textOf(256), 0, 8), version: readCount, sig: readSignature },
  meeting: { on: readFlag, speakers: atMost(64, readKeys), version: readCount, sig: readSignature },
  recording: { on: readFlag, id: readId, version: readCount, sig: readSignature },
  'recording-capture': {
    id: readId,
    capture: readCapture,
    version: readCount,
    recorder: readCanonicalKey,
    device: readCanonicalKey,
    sig: readSignature,
  },

  'storage-grant?': {},
  'node-grant': { event: readGrant },
  'storage-grant': { event: readGrant },
  /** The room has moved to a home node. An event that is too long for one message travels in parts. */
  node: { event: readEventOf(27542) },
  'node-migration': {
    v: (value: unknown) => (value === 1 ? value : null),
    id: readCanonicalKey,
    part: readCount,
    total: readMoment,
    data: textOf(1024, /^[\w-]+$/),
  },

  hand: { up: readFlag },
  remove: { participant: readHexKey },
  mute: { participant: readHexKey },
  close: {},
  'approval-request': {
    id: readRequestId,
    text: textOf(500),
    options: optional((value: unknown) => {
      const options = listOf(readVerdict, 1, 8)(value);
      return options && [...new Set(options)];
    }),
    expiresAt: optional(readMoment),
  },
  approval: { id: readRequestId, verdict: readVerdict, note: optional(textOf(140)) },
  nudge: { on: readFlag },
} as const;

/** Operations without unknown fields, because they are stored or signed exactly as they arrived. */
const EXACT: ReadonlySet<string> = new Set([
  'storage',
  'storage-grant?',
  'node-grant',
  'storage-grant',
  'node',
  'node-migration',
]);

type Table = typeof OPERATIONS;
export type ControlOperation =
  | { readonly [Op in keyof Table]: { readonly op: Op } & Shaped<Table[Op]> }[keyof Table]
  | NonNullable<ReturnType<typeof readLogoOperation>>;
export type OperationOf<Op extends ControlOperation['op']> = Extract<ControlOperation, { readonly op: Op }>;

export const parseControlMessage = (text: string): ControlOperation | null => readControlOperation(parseJson(text));

/** The text of the message. Throws when it is longer than a message may be. */
export function encodeControlMessage(operation: ControlOperation): string {
  const text = JSON.stringify(operation);
  if (text.length > MAX_TEXT_LENGTH) throw new Error('control message too long');
  return text;
}

function readControlOperation(value: unknown): ControlOperation | null {
  if (!isRecord(value) || typeof value.op !== 'string') return null;
  const { op } = value;
  if (op === 'logo') return readLogoOperation(value);
  if (!Object.hasOwn(OPERATIONS, op)) return null;
  const fields = OPERATIONS[op as keyof Table];
  if (EXACT.has(op) && Object.keys(value).length !== 1 + Object.keys(fields).length) return null;
  const content = shape(fields)(value);
  return content && ({ op, ...content } as ControlOperation);
}
