import * as Y from 'yjs';
import type { Clock } from '../../flow/clock.ts';
import type { SharedMap } from './shared-map.ts';
import { forgetSnapshots } from './snapshots.ts';

/**
 * A board as its members share it. Each operation on it is one transaction, and so one edit. No operation deletes anything: it writes
 * `false` over a value, and each device that gets the newer value removes the older one by itself.
 */
export type BoardDocument = {
  readonly doc: Y.Doc;
  readonly clock: BoardClock;
  readonly meta: SharedMap;
  readonly columns: SharedMap;
  readonly labels: SharedMap;
  readonly records: SharedMap;
  readonly views: SharedMap;
  /** The changes that `undo` takes back. */
  lastChange: readonly FieldChange[];
};

export type BoardClock = Pick<Clock, 'nowMs'>;

export type FieldChange = {
  readonly map: SharedMap;
  readonly key: string;
  readonly before: unknown;
  /** Gives the value after the change. New entries are built anew each time: the library takes each only once. */
  readonly after: () => unknown;
};

export function openBoardDocument(clock: BoardClock, doc: Y.Doc = new Y.Doc()): BoardDocument {
  doc.on('beforeObserverCalls', ({ changed }) => {
    for (const map of changed.keys()) forgetSnapshots(map);
  });
  return {
    doc,
    clock,
    meta: doc.getMap('meta'),
    columns: doc.getMap('columns'),
    labels: doc.getMap('labels'),
    records: doc.getMap('records'),
    views: doc.getMap('views'),
    lastChange: [],
  };
}
