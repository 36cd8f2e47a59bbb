import { inspectBoardReach } from '../../../lib/board/places/reach.ts';
import type { BoardStanding } from '../../../lib/board/standing.ts';
import type { BoardView } from '../../../lib/board/view.ts';
import { every } from '../../../lib/flow/clock.ts';
import { type BoardOnScreen, type BoardPart, type ServedHere, whileServed } from '../boards/board-on-screen.ts';
import { type SyncFacts, syncLine, waitsForSigner } from './sync-line.ts';

/** How long changes are on their way before that is shown: most are sent at once, and many signers answer by themselves. */
const SAID_AFTER_MS = 5_000;
/** How long relays may take to hand over what they have. */
const CONNECTS_WITHIN_MS = 15_000;
const LOOK_AGAIN_MS = 60_000;

const lostText = (count: number) =>
  count === 1
    ? '1 change made on this device could not be brought back after the check.'
    : `${count} changes made on this device could not be brought back after the check.`;

/** The line below the board's name: whether others have what was written here, and this device what others wrote. */
export function statusPart(board: BoardOnScreen): BoardPart {
  const { boards } = board;
  let own: ServedHere | null = null;
  let isGone = false;
  let lost = 0;
  const undelivered = createLateness(SAID_AFTER_MS);
  const signer = createLateness(SAID_AFTER_MS);
  const silence = createLateness(CONNECTS_WITHIN_MS);

  /** Tells whether something has been so for long enough to be said. */
  function createLateness(afterMs: number) {
    let isLate = false;
    let stop: (() => void) | null = null;
    return {
      get isLate() {
        return isLate;
      },
      set(isSo: boolean): void {
        if (isSo) {
          stop ??= boards.clock.later(() => {
            isLate = true;
            board.redraw();
          }, afterMs);
          return;
        }
        stop?.();
        [stop, isLate] = [null, false];
      },
    };
  }

  function hear(now: BoardStanding): void {
    undelivered.set(now.undelivered > 0);
    signer.set(now.epoch === 'needs-signer');
    if (now.unrestored > lost) boards.announce(lostText(now.unrestored - lost));
    lost = now.unrestored;
    board.redraw();
  }

  whileServed(board, (serving, life) => {
    const { session, served } = serving;
    const hearLine = () => {
      silence.set(!served.isHeard());
      board.redraw();
    };
    async function look(): Promise<void> {
      const reach = await inspectBoardReach({ session, person: boards.person.pubkey, clock: boards.clock });
      isGone = reach.unreachableSince !== null;
      hearLine();
    }
    const lookAgain = () =>
      void look().catch((error) => life.current() && console.warn('boards: its relays are not known:', error));

    own = serving;
    hear(served.standing.now);
    hearLine();
    lookAgain();
    life.onClose(served.standing.onChange(() => hear(served.standing.now)));
    life.onClose(served.onLine(hearLine));
    life.onClose(every(boards.clock, LOOK_AGAIN_MS, lookAgain));
    life.onClose(() => {
      for (const each of [undelivered, signer, silence]) each.set(false);
      own = null;
    });
  });

  const silenceNow = (): SyncFacts['silence'] => (!silence.isLate ? 'a moment' : isGone ? 'a day' : 'a while');

  function factsOf({ localOnly, ended, name }: BoardView): SyncFacts | null {
    if (!own || localOnly || ended) return null;
    const { served } = own;
    return {
      board: name,
      standing: served.standing.now,
      isOnline: served.isOnline(),
      isHeard: served.isHeard(),
      silence: silenceNow(),
      isLate: undelivered.isLate,
      isSignerLate: signer.isLate,
    };
  }

  return {
    statusNote(view) {
      const facts = factsOf(view);
      return facts && syncLine(facts);
    },
    statusActions(view) {
      const facts = factsOf(view);
      if (!facts || !waitsForSigner(facts)) return [];
      const tryNow = { label: 'Try now', run: () => own?.served.tryNow() };
      const { openAccount } = boards.host;
      const isAway = facts.standing.signerTrouble === 'away';
      return isAway && openAccount ? [tryNow, { label: 'Sign in again', run: openAccount }] : [tryNow];
    },
  };
}
