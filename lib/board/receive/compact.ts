import * as Y from 'yjs';
import type { BoardSession } from '../ports.ts';

/** Beyond so many edits of others since the last time, the board opens noticeably later. */
const MOST_LOOSE_EDITS = 500;

/**
 * Stores the document as one piece, when there are many edits of others beside the last one. They go then. Own edits stay: they may have to
 * be sent again. Takes a moment on a large board, so it is for when nobody is at work there.
 */
export const checkpoint = (session: BoardSession): Promise<boolean> =>
  session.turn(['docState', 'docUpdates'], async ({ rows, counters, doc }) => {
    const throughSeq = counters.nextDocSeq - 1;
    const before = (await rows.get('docState'))?.throughSeq ?? 0;
    if (throughSeq - before < MOST_LOOSE_EDITS) return false;
    const loose = await rows.after('docUpdates', before);
    await rows.put('docState', { boardId: session.boardId, bytes: Y.encodeStateAsUpdate(doc), throughSeq });
    for (const { seq, origin } of loose) if (origin === 'remote') await rows.delete('docUpdates', seq);
    return true;
  });
