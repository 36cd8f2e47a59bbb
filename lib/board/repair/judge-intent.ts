import * as Y from 'yjs';
import { isSharedMap, type SharedMap } from '../document/shared-map.ts';
import { BOARD_MAPS } from '../document/update-shape.ts';
import { WATCHED_FIELDS, type WatchedField } from '../receive/replaced.ts';
import type { ClientRow } from '../store/document-rows.ts';
import type { ClockId } from '../store/received-rows.ts';
import type { ReplacedChange } from '../view.ts';
import { isHeld, type ReplayIntent } from './own-intents.ts';

/** What is to be done with an edit that a device has to make again. */
export type IntentVerdict =
  | {
      readonly status: 'drop';
      readonly reason: 'covered' | 'container-deleted' | 'edited-since';
      /** The replaced value that the person is told about, when another member wrote it over. */
      readonly replaced?: Omit<ReplacedChange, 'id'>;
    }
  /** The map in which it stands has not come yet. */
  | { readonly status: 'wait'; readonly creator: string }
  | { readonly status: 'apply'; readonly container: SharedMap };

export type IntentContext = {
  /** What this device saw when it wrote. */
  wasKnown(id: ClockId): boolean;
  isOwn(client: number): boolean;
  /** Gives the beginning of the device's key that made the map, or nothing. */
  creatorOf(path: readonly string[]): string;
};

/** Decides whether an edit can be made again. A later value in the same place is newer and stays, whoever wrote it. */
export function judgeIntentReplay(doc: Y.Doc, intent: ReplayIntent, context: IntentContext): IntentVerdict {
  const { source, path, key } = intent;
  const [root = '', ...steps] = path;
  if (!intent.isReused && isHeld(doc, source)) return { status: 'drop', reason: 'covered' };
  if (!BOARD_MAPS.has(root)) return { status: 'drop', reason: 'container-deleted' };
  let container: SharedMap = doc.getMap(root);
  for (const [index, step] of steps.entries()) {
    if (!container._map.has(step)) {
      return { status: 'wait', creator: context.creatorOf(path.slice(0, index + 2)) };
    }
    const next = container.get(step);
    if (!isSharedMap(next)) return { status: 'drop', reason: 'container-deleted' };
    container = next;
  }
  const item = container._map.get(key);
  if (!item || item.deleted || context.wasKnown(item.lastId)) return { status: 'apply', container };
  const replaced = context.isOwn(item.id.client) ? null : replacedBy(intent, container.get(key));
  return { status: 'drop', reason: 'edited-since', ...(replaced && { replaced }) };
}

/** Tells which device made a map. `clients` says whose client id is whose. */
export function replayCreatorLookup(old: Y.Doc, clients: readonly ClientRow[]): IntentContext['creatorOf'] {
  const prefixes = new Map(clients.map(({ clientId, devicePrefix }) => [clientId, devicePrefix]));
  return ([root = '', ...steps]) => {
    let map: unknown = BOARD_MAPS.has(root) ? old.getMap(root) : null;
    let maker: number | undefined;
    for (const step of steps) {
      const item: Y.Item | undefined = map instanceof Y.Map ? map._map.get(step) : undefined;
      if (!item) return '';
      maker = item.id.client;
      map = item.content instanceof Y.ContentType ? item.content.type : null;
    }
    return maker === undefined ? '' : (prefixes.get(maker) ?? '');
  };
}

/** What the person is told of an edit that is not made again. Null for what has no words. */
export function replacedBy({ path, key, value }: ReplayIntent, theirs: unknown): Omit<ReplacedChange, 'id'> | null {
  const [root, recordId] = path;
  const isCard = root === 'records' && recordId !== undefined && path.length === 2;
  if (!isCard || !isWatched(key) || value.kind !== 'any' || value.value === theirs) return null;
  return { recordId, field: key, mine: value.value, theirs };
}

const isWatched = (key: string): key is WatchedField => (WATCHED_FIELDS as readonly string[]).includes(key);
