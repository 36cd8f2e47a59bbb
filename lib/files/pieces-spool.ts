import { askInTurn } from './ask-in-turn.ts';
import { ENVELOPE_MEDIA_TYPE } from './envelope-format.ts';
import type { PiecesAnswer, PiecesOrder } from './pieces-worker.ts';
import type { UploadSpool } from './upload-spool.ts';

/**
 * For a large envelope that the page's memory has room for. While it grows, `onPiece` gets it in pieces of that length, but for the rest.
 * Null where there is no such room, or no other thread.
 */
export async function createPiecesSpool(
  sealedSize: number,
  pieceBytes: number,
  onPiece: (piece: Blob) => void,
): Promise<UploadSpool | null> {
  let worker: Worker;
  try {
    worker = new Worker(new URL('./pieces-worker.ts', import.meta.url), { type: 'module' });
  } catch {
    return null;
  }
  const ask = askInTurn<PiecesOrder, PiecesAnswer>(worker);
  const discard = async () => worker.terminate();
  try {
    await ask({ size: sealedSize, pieceBytes });
  } catch {
    await discard();
    return null;
  }

  const pieces: Blob[] = [];
  const take = ({ piece }: PiecesAnswer) => {
    if (!piece) return;
    pieces.push(piece);
    onPiece(piece);
  };
  let last: Promise<void> = Promise.resolve();
  return {
    async write(bytes) {
      const before = last;
      last = ask({ bytes }, [bytes.buffer]).then(take);
      // a failure is met with the next bytes, or at the end
      last.catch(() => {});
      await before;
    },
    async finish() {
      await last;
      const { piece: rest = new Blob(), sha256 = '' } = await ask('end');
      await discard();
      return { blob: new Blob([...pieces, rest], { type: ENVELOPE_MEDIA_TYPE }), sha256, dispose: async () => {} };
    },
    discard,
  };
}
