import * as Y from 'yjs';
import type { BoardTurn } from '../ports.ts';
import { type IntentContext, judgeIntentReplay, replayCreatorLookup } from './judge-intent.ts';
import { collectReplayIntents, type IntentSource, isHeld } from './own-intents.ts';
import { type PlacedIntent, type ReplayRun, replayIntents } from './replay.ts';
import { keepWaitingIntent, ownClients } from './waiting.ts';

type Missing = Pick<IntentSource, 'edits' | 'isDead' | 'isReused'> & {
  readonly device: string;
  /** Whole seconds. */
  readonly now: number;
};

export type MadeAgain = {
  readonly runs: readonly ReplayRun[];
  /** How many edits are made again once the ones on which they build have come. */
  readonly waiting: number;
  readonly unrestored: number;
};

/** Writes those edits of this device into a document that it lacks, as far as they still have a place there. Needs `clients` and `replay`. */
export async function makeEditsAgain(turn: BoardTurn, doc: Y.Doc, missing: Missing): Promise<MadeAgain> {
  const { rows, counters, doc: old } = turn;
  const { device, now, edits, isDead, isReused = () => false } = missing;
  const { intents, unrestorable } = collectReplayIntents({ old, current: doc, edits, isDead, isReused });
  const known = Y.decodeStateVector(Y.encodeStateVector(old));
  const context: IntentContext = {
    wasKnown: (id) => isHeld(old, id) && !isReused(id),
    isOwn: ownClients(counters, device),
    creatorOf: replayCreatorLookup(old, await rows.all('clients')),
  };
  const placed: PlacedIntent[] = [];
  let waiting = 0;
  for (const intent of intents) {
    const verdict = judgeIntentReplay(doc, intent, context);
    if (verdict.status === 'apply') placed.push({ intent, container: verdict.container });
    if (verdict.status === 'drop' && verdict.replaced) turn.showReplaced([verdict.replaced]);
    if (verdict.status !== 'wait') continue;
    waiting += 1;
    await keepWaitingIntent(turn, doc, { intent, creator: verdict.creator, known }, now);
  }
  const { runs, tooLarge } = replayIntents(doc, placed);
  return { runs, waiting, unrestored: unrestorable + tooLarge.length };
}
