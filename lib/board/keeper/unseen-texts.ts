import { type OverlongText, overlongTexts } from '../document/overlong-texts.ts';
import { write } from '../document/shared-map.ts';
import type { BoardSession } from '../ports.ts';
import type { Duty } from '../upkeep/duties.ts';

type UnseenTextsNeeds = {
  readonly session: BoardSession;
  /** The board has become smaller. */
  shortened(): void;
};

const LOOK_AGAIN_MS = 600_000;

/**
 * Frees the board of long texts that no screen shows. A member could fill it with them until it is too large for newcomers, and no other
 * member would find them.
 */
export const createUnseenTextsDuty = ({ session, shortened }: UnseenTextsNeeds): Duty => ({
  name: 'unseen texts',
  needs: [],
  lane: 'keeper',
  async run() {
    const isFree = await session.turn([], async ({ doc }) => overlongTexts(doc).length === 0);
    if (!isFree) {
      await session.commit(({ doc }) => {
        doc.transact(() => overlongTexts(doc).forEach(empty));
        return undefined;
      });
      shortened();
    }
    return { again: LOOK_AGAIN_MS };
  },
});

const empty = ({ map, key }: OverlongText) => write(map, key, '');
