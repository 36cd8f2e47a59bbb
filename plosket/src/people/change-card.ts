import type { KeeperChange } from '../../../lib/board/keeper/change.ts';
import type { KeyProgress } from '../../../lib/board/keeper/progress.ts';
import type { ReviewedPlan, StayingPeople } from '../../../lib/board/keeper/review.ts';
import type { RelayWayOut } from '../../../lib/board/places/way-out.ts';
import { changeTexts, NO_MOVE, oneRelayText, type Removed, removedBy, saveKeyText } from './change-words.ts';
import { type ChangeRefusal, keeperRefusalText } from './refusals.ts';

/** The facts that decide what the keeper sees of a change of the board's key. */
export type ChangeFacts = {
  /** The board's name. */
  readonly board: string;
  readonly begun: BegunChange | null;
  readonly progress: KeyProgress | null;
  /** Why this device can't go on with it. */
  readonly block: 'stale-chain' | 'deep-loss' | 'checking' | null;
  readonly wayOut: RelayWayOut;
  /** The person's own list of boards, which is to have the new key. */
  readonly list: 'saved' | 'unsaved' | 'saving';
  /** Newcomers find no copy of the board: it is too large for one without a file server. */
  readonly needsServer: boolean;
  readonly isOnline: boolean;
  nameOf(person: string): string;
};

/** Before anything of a change is stored. */
export type BegunChange = {
  readonly change: KeeperChange;
  /** The people who would be left out, and those who stay without all of their edits: the keeper reads that before the change goes out. */
  readonly reviewed?: Pick<ReviewedPlan, 'notCarried' | 'pendingFuture' | keyof StayingPeople>;
  readonly refusal?: ChangeRefusal;
};

export type ChangeCard = {
  readonly id: CardId;
  readonly heading: string;
  readonly removed: Removed;
  readonly steps: readonly ChangeStep[];
  /** Whether the change waits for something that does not come by itself. */
  readonly isHeld: boolean;
  readonly lines: readonly string[];
  readonly items: readonly ChangeItem[];
  readonly actions: readonly ChangeAction[];
  /** No other change of key can begin. */
  readonly isLocked: boolean;
  /** A relay may have the new key. */
  readonly isOut: boolean;
  /** Read out when the card comes. */
  readonly said: string | null;
};

export type CardId =
  | 'refused'
  | 'preparing'
  | 'again'
  | 'review'
  | 'unsent'
  | 'moving'
  | 'sending'
  | 'sent'
  | 'sent-offline'
  | 'waiting'
  | 'some-refuse'
  | 'all-refuse'
  | 'old'
  | 'switching'
  | 'beaten'
  | 'beaten-later'
  | 'finishing'
  | 'stale-chain'
  | 'deep-loss'
  | 'checking';

export type ChangeStep = { readonly label: string; readonly state: StepState };
export type StepState = 'Now' | 'Next' | 'Done' | 'On hold';
export type ChangeItem = { readonly text: string; readonly action?: ChangeAction };
export type ChangeAction =
  'cancel' | 'send' | 'retry' | 'try-now' | 'update-list' | 'add-server' | 'change-relays' | 'close';

type Texts = ReturnType<typeof changeTexts>;
type Drawn = Partial<Omit<ChangeCard, 'id' | 'removed' | 'steps' | 'isHeld'>>;

/** Null when there is nothing to tell. */
export function keeperChangeCard(facts: ChangeFacts): ChangeCard | null {
  const { begun, progress, board, nameOf } = facts;
  const refusal = begun?.refusal;
  const isRunning = begun && !refusal;
  const change = isRunning ? begun.change : (progress?.change ?? begun?.change);
  if (!change) return null;
  const removed = removedBy(change, nameOf);
  const texts = changeTexts(board, removed);

  const make = (id: CardId, states: readonly StepState[], drawn: Drawn): ChangeCard => ({
    id,
    heading: texts.heading,
    removed,
    steps: states.map((state, index) => ({ label: texts.steps[index] ?? '', state })),
    isHeld: states.includes('On hold') || id === 'refused',
    lines: [],
    items: [],
    actions: [],
    isLocked: true,
    isOut: false,
    said: null,
    ...drawn,
  });

  if (isRunning) return begunCard(begun, texts, make, nameOf);
  const card = progress && cardOf(facts, progress, texts, make);
  if (!refusal) return card;
  const { text, mayRetry } = keeperRefusalText(refusal, board, removedBy(begun.change, nameOf));
  if (card) {
    return { ...card, lines: [text, ...card.lines], actions: [...card.actions, 'close'], said: card.said ?? text };
  }
  const actions = mayRetry ? (['retry', 'close'] as const) : (['close'] as const);
  return make('refused', [], { lines: [text], actions, isLocked: false, said: text });
}

type Make = (id: CardId, states: readonly StepState[], drawn: Drawn) => ChangeCard;

function begunCard(
  { reviewed }: BegunChange,
  texts: Texts,
  make: Make,
  nameOf: (person: string) => string,
): ChangeCard {
  if (!reviewed) {
    return make('preparing', ['Now', 'Next', 'Next'], {
      lines: [texts.preparing],
      actions: ['cancel'],
      said: 'Preparing the new key.',
    });
  }
  const { pendingWork, notCarried, pendingFuture, quarantined, rateDropped } = reviewed;
  const about = (people: readonly string[], tell: (name: string) => string) =>
    people.map((person) => ({ text: tell(nameOf(person)) }));
  const items = [
    ...about(pendingWork, texts.waitingWork),
    ...about(notCarried, texts.noRoom),
    ...about(pendingFuture, texts.fromAhead),
    ...about(quarantined, texts.quarantined),
    ...about(rateDropped, texts.tooFast),
  ];
  return make('review', ['Done', 'Next', 'Next'], { lines: [texts.review], items, actions: ['send', 'cancel'] });
}

function cardOf(facts: ChangeFacts, progress: KeyProgress, texts: Texts, make: Make): ChangeCard | null {
  const { block, isOnline } = facts;
  const { stage, refusing, relays, addedOnly, isWaiting, isMoving, isOld } = progress;
  const isDone = stage === 'adopted' || stage === 'beaten-later';
  const held = ['Done', 'On hold', 'Next'] as const;
  const stops = (id: CardId, text: string, states: readonly StepState[] = held) =>
    make(id, states, { lines: [text], isOut: true, said: text });

  if (block && !isDone) {
    if (block === 'stale-chain') return stops(block, texts.staleChain);
    if (block === 'deep-loss') return stops(block, texts.deepLoss);
    const isPrepared = relays.length > 0;
    return make(block, isPrepared ? held : ['On hold', 'Next', 'Next'], { lines: [texts.checking] });
  }

  const only = addedOnly.length > 0 ? [texts.addedOnly(addedOnly)] : [];
  switch (stage) {
    case 'preparing':
      return make('preparing', ['Now', 'Next', 'Next'], { lines: [texts.preparing], actions: ['cancel'] });
    case 'preparing-again':
      return make('again', ['Now', 'Next', 'Next'], { lines: [texts.again], actions: ['cancel'] });
    case 'redoing':
      return make('again', ['Now', 'Next', 'Next'], { lines: [texts.redoing] });
    case 'beaten':
      return stops('beaten', texts.rival);
    case 'beaten-later':
      return stops('beaten-later', texts.rival, ['Done', 'Done', 'On hold']);
    case 'prepared':
    case 'sending': {
      const actions = ['cancel'] as const;
      if (isMoving) return make('moving', ['Done', 'Next', 'Next'], { lines: [texts.moving], actions });
      if (stage === 'prepared' && isOnline && !isWaiting) {
        return make('unsent', ['Done', 'Next', 'Next'], { lines: [texts.unsent], actions: ['try-now', 'cancel'] });
      }
      const text = isOnline ? (isWaiting ? texts.waiting : texts.sending) : texts.offline;
      return make('sending', ['Done', 'Now', 'Next'], { lines: [text], actions, said: text });
    }
    case 'sent': {
      const going = ['Done', 'Now', 'Next'] as const;
      const { lines, actions } = wayOutOf(facts.wayOut, texts.moveAway);
      const isAllRefused = relays.length > 0 && refusing.length === relays.length;
      if (isAllRefused || isOld) {
        const text = isAllRefused ? texts.allRefuse : texts.old;
        const drawn = { lines: [text, ...only, ...lines], actions, isOut: true, said: text };
        return make(isAllRefused ? 'all-refuse' : 'old', held, drawn);
      }
      if (refusing.length > 0) {
        return make('some-refuse', going, {
          lines: [texts.unconfirmed, texts.someRefuse(refusing), ...only, texts.fixed, ...lines],
          actions: ['try-now', ...actions],
          isOut: true,
        });
      }
      if (!isOnline) return make('sent-offline', going, { lines: [texts.offlineSent, texts.fixed], isOut: true });
      const [id, text] = isWaiting ? (['waiting', texts.waiting] as const) : (['sent', texts.unconfirmed] as const);
      return make(id, going, {
        lines: [text, ...only, texts.fixed],
        actions: ['try-now'],
        isOut: true,
        said: isWaiting ? null : text,
      });
    }
    case 'switching': {
      const text = texts.switching;
      return make('switching', ['Done', 'Done', 'Now'], { lines: [text, ...only], isOut: true, said: text });
    }
    case 'adopted':
      return finishingCard(facts, progress, texts, make);
  }
}

/** What is left once the board has its new key. */
function finishingCard(facts: ChangeFacts, progress: KeyProgress, texts: Texts, make: Make): ChangeCard | null {
  const { board, wayOut, list, needsServer, isOnline } = facts;
  const { relays, refusing, reached, retired, silent, addedOnly } = progress;
  const all = relays.length;
  const isOver = reached >= all && retired >= all && refusing.length === 0 && silent.length === 0;
  if (isOver && list === 'saved' && !needsServer) return null;

  const leaving = (those: readonly string[]): readonly ChangeItem[] => {
    const { lines, actions } = wayOutOf(wayOut, texts.leave(those));
    return lines.map((text) => ({ text, ...(actions[0] && { action: actions[0] }) }));
  };
  const item = (text: string, action: ChangeAction | false = false): ChangeItem => ({
    text,
    ...(action && { action }),
  });
  const items: readonly ChangeItem[] = [
    item(texts.reached(reached, all), reached < all && isOnline && 'try-now'),
    ...(addedOnly.length > 0 ? [item(texts.addedOnly(addedOnly))] : []),
    ...(refusing.length > 0 ? [item(texts.refuseLater(refusing)), ...leaving(refusing)] : []),
    item(texts.retired(retired, all)),
    ...(list === 'saving' ? [item(texts.savingList)] : []),
    ...(list === 'unsaved' ? [item(saveKeyText(board), 'update-list')] : []),
    ...(needsServer ? [item(texts.needsServer, 'add-server')] : []),
    ...(silent.length > 0 ? [item(texts.silent(silent)), ...leaving(silent)] : []),
    item(texts.others),
    ...(all === 1 ? [item(oneRelayText(board))] : []),
  ];
  const drawn = { heading: texts.done, items, isLocked: false, isOut: true };
  return make('finishing', ['Done', 'Done', 'Done'], drawn);
}

/** Whether other relays would help. */
function wayOutOf({ why, blocked }: RelayWayOut, help: string) {
  const text = why === null ? undefined : blocked ? NO_MOVE[blocked] : help;
  const actions: readonly ChangeAction[] = text === help ? ['change-relays'] : [];
  return { lines: text ? [text] : [], actions };
}
