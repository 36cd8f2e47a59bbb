import * as Y from 'yjs';
import type { BoardSession } from '../ports.ts';

/** Beyond so many edits of others since the last time, the board opens noticeably later. */
const MOST_LOOSE_EDITS = 500;

const DAY_MS = 24 * 60 * 60 * 1000;

/**
 * Stores all edits as one piece that have been there for a day, when many of them are from other members. Those are deleted then, and edits
 * of this device stay: they may have to be sent again. The latest edits stay single: when the board is cut back, those before them must
 * still be there. This takes a moment on a large board, so it is for times when no one writes there.
 */
export const checkpoint = (session: BoardSession, nowMs: number): Promise<boolean> =>
  session.turn(['docState', 'docUpdates'], async ({ rows, counters, save }) => {
    const { boardId, nextDocSeq, settled } = counters;
    if (settled && nowMs >= settled.at && nowMs - settled.at < DAY_MS) return false;
    save({ settled: { seq: nextDocSeq - 1, at: nowMs } });
    const before = await rows.get('docState');
    const throughSeq = settled && nowMs >= settled.at ? settled.seq : 0;
    if (throughSeq - (before?.throughSeq ?? 0) < MOST_LOOSE_EDITS) return false;
    const loose = (await rows.after('docUpdates', before?.throughSeq ?? 0)).filter(({ seq }) => seq <= throughSeq);
    const doc = new Y.Doc();
    doc.transact(() => {
      if (before) Y.applyUpdate(doc, before.bytes);
      for (const { bytes } of loose) Y.applyUpdate(doc, bytes);
    });
    await rows.put('docState', { boardId, bytes: Y.encodeStateAsUpdate(doc), throughSeq });
    doc.destroy();
    for (const { seq, origin } of loose) if (origin === 'remote') await rows.delete('docUpdates', seq);
    return true;
  });
