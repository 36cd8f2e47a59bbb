/**
 * The tables of the boards' database, and the fields by which the rows of each are sorted. Databases on people's devices have this layout:
 * a change needs a new version number.
 */
export const KEY_PATHS = {
  docUpdates: ['boardId', 'seq'],
  docState: ['boardId'],
  device: ['id'],
  boards: ['boardId'],
  records: ['boardId', 'epoch'],
  epochs: ['boardId', 'epoch'],
  entered: ['boardId', 'epoch'],
  seen: ['boardId', 'epoch', 'clientId'],
  clients: ['boardId', 'clientId'],
  voided: ['boardId', 'clientId'],
  judged: ['boardId', 'eventId'],
  signed: ['boardId', 'eventId'],
  replay: ['boardId', 'id'],
  counters: ['boardId'],
  hi: ['boardId', 'k'],
  certs: ['boardId', 'epoch', 'credentialId'],
  cursors: ['boardId', 'epoch', 'stream', 'relay'],
  relays: ['boardId', 'relay'],
  outbox: ['id'],
  batches: ['boardId', 'batchId'],
  inbox: ['boardId', 'eventId'],
  future: ['boardId', 'eventId'],
  blocked: ['boardId', 'eventId'],
  registry: ['boardId', 'participant', 'device'],
  keeper: ['boardId'],
  receiverRates: ['boardId', 'device', 'window'],
  receiverWholes: ['boardId', 'epoch', 'stream', 'device', 'sh', 'of'],
  ownedSnapshots: ['boardId'],
  keeperRekeys: ['boardId', 'epoch'],
  keeperSnapshots: ['boardId', 'epoch'],
  epochTransitions: ['boardId', 'epoch'],
} as const;

export type StoreName = keyof typeof KEY_PATHS;

export const STORE_NAMES = Object.keys(KEY_PATHS) as readonly StoreName[];

/** The other fields by which the rows of `outbox` are sorted. */
export const OUTBOX_INDEXES = {
  board: ['boardId', 'queuedAt'],
  batch: ['boardId', 'batchId'],
} as const;

/** The name of the database in which a device keeps its boards. It is created with the first board. */
export const BOARDS_DATABASE = 'plosket';
