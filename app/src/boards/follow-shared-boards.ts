import type { ConversationLog } from '../../../lib/chat/conversation-log.ts';
import { type Clock, nowSeconds } from '../../../lib/flow/clock.ts';
import { createListeners } from '../../../lib/flow/listeners.ts';
import { createTimer } from '../../../lib/flow/timer.ts';
import { createTurns } from '../../../lib/flow/turns.ts';
import type { KeptBoards } from './kept-boards.ts';
import { isListRequest, LIST_REQUEST, type SharedBoard, sharedBoards, writeShare } from './shared-here.ts';

/**
 * The boards that members have shared with a chat. A member who comes after the room has changed its key cannot read what was
 * said before, and asks the others. They say again what was not yet said under the present key.
 */
export type BoardsOfChat = {
  list(): readonly SharedBoard[];
  onChange(listener: () => void): () => void;
};

export type SharedBoardsNeeds = {
  /** On which programs tell each other of boards. */
  readonly channel: Pick<ConversationLog, 'stream' | 'messages' | 'onChange' | 'send' | 'firstAnswer'>;
  /** Null where nothing can be sealed for the account. */
  readonly kept: KeptBoards | null;
  readonly clock: Clock;
  random(): number;
  /** The key of this device in the room. */
  readonly device: string;
  /** Whether the room has changed its key, so that others may have read what this device cannot. */
  readonly hasNewKey: boolean;
  readonly signal: AbortSignal;
};

const ASK_AGAIN_SECONDS = 24 * 60 * 60;
/** All members hear the question at once, and one answer is enough. */
const ANSWER_WITHIN_MS = 10_000;
/** A device may send only so many messages a minute, and those of its person come first. */
const BETWEEN_BOARDS_MS = 2500;

export function followSharedBoards({
  channel,
  kept,
  clock,
  random,
  device,
  hasNewKey,
  signal,
}: SharedBoardsNeeds): BoardsOfChat {
  const changes = createListeners('boards of a chat');
  let known: readonly SharedBoard[] = [];
  let canKeep = false;
  const inTurn = createTurns();
  const answering = createTimer(clock, () => void shareNext());

  /** What was said last counts, and what is known from before stays. */
  const list = () => sharedBoards([...known.map((board) => ({ text: writeShare(board) })), ...channel.messages()]);

  const saidNow = () => channel.messages().filter(({ stream }) => stream === channel.stream);

  /** The boards that a member who has only the present key does not find, while one asks for them. */
  function missing(): readonly SharedBoard[] {
    const said = saidNow();
    if (!said.some((message) => message.device !== device && isListRequest(message.text))) return [];
    const found = new Set(sharedBoards(said).map(({ boardId }) => boardId));
    return list().filter(({ boardId }) => !found.has(boardId));
  }

  async function shareNext(): Promise<void> {
    const [next] = signal.aborted ? [] : missing();
    if (!next) return;
    try {
      // the next one follows when this one stands in the channel
      await channel.send(writeShare(next));
    } catch (error) {
      console.warn('A board of this chat could not be shared again:', error);
    }
  }

  async function keep(): Promise<void> {
    const boards = list();
    if (!kept || !canKeep || JSON.stringify(boards) === JSON.stringify(known)) return;
    try {
      await kept.save(boards);
      known = boards;
    } catch (error) {
      // the signer is not asked again and again
      canKeep = false;
      console.warn('The boards of this chat could not be kept:', error);
    }
  }

  function heard(): void {
    changes.tell();
    if (missing().length > 0) answering.setOnce(BETWEEN_BOARDS_MS + random() * ANSWER_WITHIN_MS);
    void inTurn(keep);
  }

  async function start(): Promise<void> {
    try {
      known = (await kept?.load()) ?? [];
      canKeep = true;
    } catch (error) {
      console.warn('The boards of this chat could not be read:', error);
    }
    await channel.firstAnswer;
    if (signal.aborted) return;
    heard();
    // under a first key, one question is enough: other programs may know of boards that relays have forgotten
    const since = hasNewKey ? nowSeconds(clock) - ASK_AGAIN_SECONDS : 0;
    const hasAsked = saidNow().some(
      (message) => message.device === device && message.sentAt > since && isListRequest(message.text),
    );
    if (!hasAsked) await channel.send(LIST_REQUEST);
  }

  const stopHearing = channel.onChange(heard);
  signal.addEventListener(
    'abort',
    () => {
      stopHearing();
      answering.stop();
      changes.clear();
    },
    { once: true },
  );
  start().catch((error) => console.warn('The members could not be asked for the boards of this chat:', error));
  return { list, onChange: changes.add };
}
