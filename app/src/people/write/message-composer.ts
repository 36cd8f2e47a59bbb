import type { Owner } from '../../../../lib/flow/attempt.ts';
import { nowSeconds } from '../../../../lib/flow/clock.ts';
import type { Life } from '../../../../lib/flow/life.ts';
import { createListeners } from '../../../../lib/flow/listeners.ts';
import type { Rumor } from '../../../../lib/gift-wrap/layers.ts';
import { ordinaryRumor } from '../../../../lib/gift-wrap/seal-copy.ts';
import { readersOf } from '../../../../lib/gift-wrap/strict-event.ts';
import type { PeopleInbox } from '../inbox/people-inbox.ts';
import type { KeptDrafts } from './kept-drafts.ts';
import type { UnconfirmedMessage, UnconfirmedMessages } from './unconfirmed-messages.ts';
import { createMessageOnItsWay, type MessageOnItsWay, type SendNeeds, type WrittenMessage } from './written-message.ts';

/**
 * What an account writes to people, whatever is on screen meanwhile. It lasts as long as the account acts here and may reach relays.
 * What is not sealed by then is a draft again the next time; what is sealed can be sent again.
 */
export interface MessageComposer {
  /** What was written to somebody here and, of earlier times, what has not arrived. The oldest first. */
  writtenTo(peer: string): readonly WrittenMessage[];
  draftFor(peer: string): string;
  writeDraft(peer: string, text: string): void;
  /** For a thread that opens: what has to be looked up is there when the first message is sent. */
  prepare(peer: string): void;
  /** `replyTo` is the id of the message that this one answers. */
  send(peer: string, text: string, replyTo?: string): void;
  sendDraft(peer: string): void;
  retry(id: string): void;
  /** Puts what was not sent back into the draft. */
  takeBack(id: string): void;
  /** Something was written and not sent, and would end with the page. */
  readonly mayLoseDrafts: boolean;
  onChange(listener: () => void): () => void;
}

export type ComposerNeeds = SendNeeds & {
  readonly inbox: Pick<PeopleInbox, 'threads'>;
  readonly drafts: KeptDrafts;
  readonly unconfirmed: UnconfirmedMessages;
  readonly directory: {
    /** Told of somebody who reads elsewhere than was said before. */
    onNews(listener: (pubkey: string) => void): () => void;
  };
  isBlocked(pubkey: string): boolean;
};

/** In UTF-8. */
export const LONGEST_MESSAGE_BYTES = 4096;

/** What is dated further ahead waits at the other end. Somebody may have set this clock back. */
const MOST_AHEAD_SECONDS = 30;

export function createMessageComposer(life: Life, needs: ComposerNeeds): MessageComposer {
  const { clock, signer, drafts, unconfirmed, directory, inbox, isBlocked } = needs;
  const listeners = createListeners('message composer');
  const messages = new Map<string, MessageOnItsWay>();
  const texts = new Map<string, string>();
  /** The date of the newest message to each person. */
  const newest = new Map<string, number>();
  /** Whose drafts have changed before the kept ones were read; null afterwards. */
  let early: Set<string> | null = new Set();

  const sending: SendNeeds = {
    clock,
    random: needs.random,
    signer,
    directory,
    isPublicRelay: needs.isPublicRelay,
    publish: needs.publish,
    inbox,
    unconfirmed: {
      keep: unconfirmed.keep,
      async remove(rumor) {
        // as long as it waits in a draft, the next start would offer it again
        await drafts.settled();
        await unconfirmed.remove(rumor);
      },
    },
  };

  const draftFor = (peer: string) => texts.get(peer) ?? '';
  const writtenTo = (peer: string) =>
    [...messages.values()].filter((message) => message.peer === peer && !message.isTooLate);

  function keepDraft(peer: string): void {
    if (early) {
      early.add(peer);
      return;
    }
    const waiting = writtenTo(peer).filter(({ isSealed }) => !isSealed);
    const entries = waiting.map(({ shown }) => [shown.id, shown.text] as const);
    drafts.keep(peer, { text: draftFor(peer), waiting: new Map(entries) });
  }

  function writeDraft(peer: string, text: string): void {
    texts.set(peer, text);
    keepDraft(peer);
  }

  function add(peer: string, rumor: Rumor, kept?: UnconfirmedMessage): MessageOnItsWay {
    const owner: Owner = { current: () => life.current() && !isBlocked(peer), signal: life.signal };
    let isDraft = !kept;
    const message = createMessageOnItsWay(owner, { rumor, peer, ...(kept && { kept }) }, sending, () => {
      // before it leaves: what was sent must not be offered again
      if (isDraft && message.isSealed) {
        isDraft = false;
        keepDraft(peer);
      }
      listeners.tell();
    });
    messages.set(rumor.id, message);
    return message;
  }

  async function putBack({ peer, rumor, shown }: MessageOnItsWay): Promise<void> {
    messages.delete(rumor.id);
    texts.set(peer, joinTexts(shown.text, draftFor(peer)));
    listeners.tell();
    // it may have been sealed in the last moment; until that is gone, the draft has it as one that waits
    await unconfirmed
      .remove(rumor)
      .catch((error) => console.warn('A message that was taken back is still kept:', error));
    if (life.current()) keepDraft(peer);
  }

  async function bring(message: MessageOnItsWay): Promise<void> {
    const isOver = await message.send();
    if (!life.current()) return;
    if (!isOver && !message.isSealed) await putBack(message);
  }

  /** What was left when the account last acted here. */
  async function restore(): Promise<void> {
    const [left, sealed] = await Promise.all([drafts.read(), unconfirmed.read(nowSeconds(clock))]);
    if (!life.current()) return;
    const ids = new Set(sealed.map(({ rumor }) => rumor.id));
    for (const [peer, { text, waiting }] of left) {
      const unsent = Array.from(waiting, ([id, words]) => (ids.has(id) ? '' : words));
      texts.set(peer, joinTexts(...unsent, text, draftFor(peer)));
      if (waiting.size > 0) early?.add(peer);
    }
    const changed = early ?? [];
    early = null;
    for (const peer of changed) keepDraft(peer);
    for (const kept of sealed) {
      const [peer = signer.pubkey] = readersOf(kept.rumor) ?? [];
      add(peer, kept.rumor, kept);
    }
    listeners.tell();
  }

  restore().catch((error) => console.warn('What was written to people could not be read:', error));
  life.onClose(
    directory.onNews((pubkey) => {
      for (const message of messages.values()) {
        if (pubkey === message.peer || pubkey === signer.pubkey) void message.follow();
      }
    }),
  );
  life.onClose(drafts.close);

  function send(peer: string, text: string, replyTo?: string): void {
    // the thread has them, as long as it lasts
    for (const [id, { isDone }] of messages) if (isDone) messages.delete(id);
    const now = nowSeconds(clock);
    const answered = inbox.threads.find((thread) => thread.peer === peer)?.messages.at(-1)?.sentAt ?? 0;
    const next = Math.max(newest.get(peer) ?? 0, answered) + 1;
    // two of one second would stand in any order
    const sentAt = next > now && next <= now + MOST_AHEAD_SECONDS ? next : now;
    newest.set(peer, sentAt);
    const message = add(peer, ordinaryRumor(signer.pubkey, peer, text, sentAt, replyTo));
    keepDraft(peer);
    void bring(message);
  }

  return {
    writtenTo: (peer) => writtenTo(peer).map(({ shown }) => shown),
    draftFor,
    writeDraft,
    prepare: (peer) => void directory.lookUp([peer, signer.pubkey]).catch(() => {}),
    send,
    sendDraft(peer) {
      const text = draftFor(peer);
      texts.delete(peer);
      send(peer, text);
    },
    retry(id) {
      const message = messages.get(id);
      if (message?.isTooLate) listeners.tell();
      else if (message) void bring(message);
    },
    takeBack(id) {
      const message = messages.get(id);
      if (message?.shown.phase === 'not-sent') void putBack(message);
    },
    get mayLoseDrafts() {
      return drafts.mayBeLost;
    },
    onChange: listeners.add,
  };
}

const joinTexts = (...texts: readonly string[]): string => texts.filter((text) => text !== '').join('\n');
