import { nowSeconds, type Seconds } from '../../../../lib/flow/clock.ts';
import { createDatedWork } from '../../../../lib/flow/dated-work.ts';
import { createListeners } from '../../../../lib/flow/listeners.ts';
import { type Rumor, readGiftWrap } from '../../../../lib/gift-wrap/layers.ts';
import { type CopyReader, type OpenedCopy, openInboxCopy } from '../../../../lib/gift-wrap/open-copy.ts';
import type { OrdinaryMessage } from '../../../../lib/gift-wrap/ordinary-message.ts';
import type { NostrEvent } from '../../../../lib/nostr/event.ts';
import type { LargeRecords } from '../../../../lib/storage/large-records.ts';
import type { InboxSigner } from './inbox-signer.ts';
import { type InboxState, type InboxStatus, peopleInboxStatus } from './inbox-status.ts';
import { createKeptCopies, isDue, type SendStatus } from './kept-copies.ts';
import { type CopyOpener, type CopyOpenerNeeds, createCopyOpener } from './open-copies.ts';
import { proveSigner } from './prove-signer.ts';
import { createInboxReading, type InboxReadingNeeds } from './read-inbox.ts';
import { type InboxThread, inboxThreads } from './threads.ts';

/** A message that the person has written, and the copy of it for their own devices. */
export type OutgoingMessage = {
  readonly message: OrdinaryMessage;
  readonly copy: NostrEvent;
  readonly status: SendStatus;
};

/** The private messages of one account. It lives as long as the account acts here. */
export interface PeopleInbox {
  /** The conversations. Those with unread messages come first. */
  readonly threads: readonly InboxThread[];
  /** Null when all is well. */
  readonly status: InboxStatus | null;
  /** All messages that are kept, by the copy in which each came. */
  readonly copies: ReadonlyMap<string, OrdinaryMessage>;
  /** Whether the account follows them, or has written to them. Others are strangers. */
  isKnown(pubkey: string): boolean;
  onChange(listener: () => void): () => void;
  recordOutgoing(outgoing: OutgoingMessage): void;
  /** Keeps what was found and opened outside the inbox. */
  take(copy: NostrEvent, opened: OpenedCopy): void;
  /** Has the same signer open copies that were found outside the inbox, also by people who are blocked now. */
  createOpener(needs: Pick<CopyOpenerNeeds, 'take' | 'onChange'>): CopyOpener;
  /** Takes in a copy that came in elsewhere at this moment: it is opened once for both. */
  hear(copy: NostrEvent): void;
  /**
   * The listener is told what boxes at home answer the account, and in which copy. As long as there is a listener, copies are
   * opened whether or not the inbox is on.
   */
  onAnswer(listener: (answer: Rumor, copyId: string) => void): () => void;
  /** The signer need not open this copy: it was made here, and holds no message. */
  skip(copy: NostrEvent): void;
  /** Marks messages as read, by their ids. Gives whether that could be kept. */
  markRead(messages: ReadonlySet<string>): Promise<boolean>;
  refresh(): void;
}

export type PeopleInboxNeeds = Pick<InboxReadingNeeds, 'account' | 'clock' | 'lock' | 'relays'> & {
  readonly records: LargeRecords;
  /** The account’s signer: the same object as long as it is the same signer. `coming`: it may be back at any moment. */
  signer(): InboxSigner | 'coming' | 'away' | 'cannot';
  /** What the person chose, and how things stand with the window. */
  conditions(): Pick<InboxState, 'mayUseRelays' | 'isOn' | 'isOnline'> & { readonly isVisible: boolean };
  /** Settles when it is known who is followed or blocked: strangers have fewer places. */
  readonly ready: Promise<unknown>;
  isContact(pubkey: string): boolean;
  isBlocked(pubkey: string): boolean;
  keepInvitation(rumor: Rumor): Promise<InvitationKept>;
};

/**
 * What became of an invitation to a private chat: the person can answer it or has accepted it, they had declined it before, or
 * no one can read it. `later`: it has to be offered again.
 */
export type InvitationKept = 'open' | 'declined' | 'unreadable' | 'later';

export interface AccountInbox extends PeopleInbox {
  /** To be called whenever the needs would answer something else than before. */
  update(): void;
  close(): Promise<void>;
}

const STATUS_ORDER: readonly (SendStatus | undefined)[] = [undefined, 'unconfirmed', 'copy-unconfirmed', 'sent'];

export function createPeopleInbox(needs: PeopleInboxNeeds): AccountInbox {
  const { account, clock, lock, relays, isBlocked, isContact } = needs;
  const changed = createListeners('people inbox');
  const now = () => nowSeconds(clock);
  let threads: readonly InboxThread[] = [];
  let signer = needs.signer();
  let isSaved = true;
  let isHandingOn = false;
  let isClosed = false;
  /** For the next message that ends, or whose time comes. */
  const next = createDatedWork(clock, 1);
  const answers = createListeners<[Rumor, string]>('answers of boxes');
  /** When this person has written to others from another device, as this one has just heard. */
  const answeredElsewhere = new Map<string, Seconds>();

  const kept = createKeptCopies({
    account,
    records: needs.records,
    now,
    isContact,
    isBlocked,
    onSaved(isOnDisk) {
      if (isOnDisk === isSaved) return;
      isSaved = isOnDisk;
      tell();
    },
  });
  function presentSigner(): InboxSigner {
    if (typeof signer === 'string') throw new Error('The signer is away.');
    return signer;
  }
  const isKeyHere = () => typeof signer !== 'string' && signer.isHere;

  const createOpener = (blocked: CopyReader['isBlocked'], use: Pick<CopyOpenerNeeds, 'take' | 'onChange'>) =>
    createCopyOpener({
      clock,
      open: async (copy) => openInboxCopy(copy, { account, decrypt: presentSigner().decrypt, isBlocked: blocked, now }),
      prove: async () => proveSigner(presentSigner(), account),
      judge: (failure) => (typeof signer === 'string' ? 'trouble' : signer.judge(failure)),
      ...use,
    });
  const opener = createOpener(isBlocked, {
    take,
    onChange() {
      // the next person here may have gone on with what is kept
      if (isClosed) return;
      takeBack();
      void handOnInvitations();
      settle();
    },
  });

  const isNew = (copy: NostrEvent) =>
    !kept.has(copy) && !opener.has(copy.id) && readGiftWrap(copy, account, now()) !== null;

  const reading = createInboxReading({
    account,
    clock,
    lock,
    relays,
    useRelays: kept.useRelays,
    spanOf: kept.spanOf,
    isNew,
    take: opener.add,
    isKeyHere,
    // another signer may take hours
    opened: async () => (isKeyHere() ? opener.settled() : undefined),
    async prepare(signal) {
      await load();
      if (signal.aborted) return;
      startOpening();
      signal.addEventListener('abort', stopOpening);
    },
    onChange: settle,
  });

  function take({ id, created_at }: NostrEvent, opened: OpenedCopy): void {
    const copy = { id, created_at };
    if (opened.kind === 'text' && opened.message.peer) {
      const { message } = opened;
      const { id: messageId, peer, author, sentAt } = message;
      if (author === account && peer && !kept.messages.has(messageId)) {
        answeredElsewhere.set(peer, Math.max(sentAt, answeredElsewhere.get(peer) ?? 0));
      }
      kept.add({ message, copy });
    } else if (opened.kind === 'invitation') kept.addInvitation({ rumor: opened.rumor, copy });
    else if (opened.kind === 'answer') {
      kept.mark(copy);
      answers.tell(opened.rumor, id);
    } else kept.mark(copy, opened.kind === 'blocked' ? { author: opened.pubkey, because: 'blocked' } : null);
  }

  async function handOnInvitations(): Promise<void> {
    if (isHandingOn) return;
    isHandingOn = true;
    for (const [id, { rumor }] of kept.invitations) {
      const how = await needs.keepInvitation(rumor).catch(() => 'later');
      if (how !== 'later') kept.removeInvitation(id);
    }
    isHandingOn = false;
  }

  /**
   * What came before an answer was read on the device where the account wrote it. Relays give copies in no order, so an answer counts
   * until they have given all. A message that arrives later stays unread: its sender's clock may be behind.
   */
  function readAnswered(): void {
    if (answeredElsewhere.size === 0) return;
    for (const { message, isRead } of kept.messages.values()) {
      const { id, author, sentAt } = message;
      if (!isRead && sentAt < (answeredElsewhere.get(author) ?? 0)) kept.change(id, { isRead: true });
    }
    const { relays } = reading;
    if (relays.length > 0 && relays.every(({ state }) => state !== 'reading')) answeredElsewhere.clear();
  }

  function settle(): void {
    if (opener.isEmpty) {
      readAnswered();
      if (opener.hasLost()) reading.again();
      for (const { url, span } of reading.relays) if (span) kept.setSpan(url, span);
    }
    void kept.save();
    tell();
  }

  function tell(): void {
    if (isClosed) return;
    const time = now();
    threads = inboxThreads(kept.messages.values(), { account, now: time, isBlocked });
    // some messages end, and others wait for their time
    const dates = [...kept.messages.values()].flatMap(({ message: { sentAt, expiresAt } }) => [
      ...(expiresAt === undefined ? [] : [expiresAt]),
      ...(isDue(sentAt, time) ? [] : [sentAt]),
    ]);
    next.close();
    if (dates.length > 0) next.add('look', Math.max(time + 1, Math.min(...dates)), look);
    changed.tell();
  }

  function look(): void {
    void kept.save();
    tell();
  }

  function startOpening(): void {
    if (typeof signer === 'string') opener.stop();
    else opener.start();
  }

  function stopOpening(): void {
    if (answers.size === 0) opener.stop();
  }

  async function load(): Promise<void> {
    await needs.ready;
    await kept.load().catch((error) => console.warn('Kept private messages could not be read:', error));
    if (isClosed) return;
    takeBack();
    void handOnInvitations();
    look();
  }

  /** Opens copies again whose senders were strangers or blocked, and may no longer be. */
  function takeBack(): void {
    if (kept.takeBack()) reading.again();
  }

  function record({ message, copy: { id, created_at }, status }: OutgoingMessage): void {
    if (message.author !== account || !message.peer) return;
    kept.add({ message, copy: { id, created_at } });
    const before = kept.messages.get(message.id)?.sendStatus;
    if (STATUS_ORDER.indexOf(status) > STATUS_ORDER.indexOf(before)) kept.change(message.id, { sendStatus: status });
    takeBack();
    look();
  }

  const loaded = load();
  return {
    get threads() {
      return threads;
    },
    get status() {
      const isSilent = signer === 'away' && opener.untried > 0;
      return peopleInboxStatus({
        ...needs.conditions(),
        isElsewhere: reading.isElsewhere,
        published: reading.published,
        isSaved,
        relays: reading.relays.map(({ state }) => state),
        signer: signer === 'cannot' ? 'cannot' : isSilent ? 'silent' : opener.signer,
      });
    },
    get copies() {
      const shown = [...kept.messages.values()].filter(({ message: { peer } }) => peer && !isBlocked(peer));
      return new Map(shown.map(({ copy, message }) => [copy.id, message]));
    },
    isKnown: kept.isKnown,
    onChange: changed.add,
    // written before, it would take the place of what is kept
    recordOutgoing: (outgoing) => void loaded.then(() => record(outgoing)),
    createOpener: (use) => createOpener(() => false, use),
    hear: (copy) => void loaded.then(() => isNew(copy) && opener.add(copy)),
    onAnswer(listener) {
      if (answers.size === 0 && !reading.isWanted) startOpening();
      const end = answers.add(listener);
      return () => {
        end();
        if (!reading.isWanted) stopOpening();
      };
    },
    skip(copy) {
      void loaded.then(() => {
        kept.mark(copy);
        return kept.save();
      });
    },
    take(copy, opened) {
      void loaded.then(() => {
        take(copy, opened);
        look();
      });
    },
    async markRead(messages) {
      await loaded;
      for (const id of messages) if (!kept.messages.get(id)?.isRead) kept.change(id, { isRead: true });
      tell();
      await kept.save();
      return isSaved;
    },
    refresh() {
      if (reading.isWanted) startOpening();
      reading.next();
    },
    update() {
      if (isClosed) return;
      const { mayUseRelays, isOn, isVisible } = needs.conditions();
      const isWanted = mayUseRelays && isOn && isVisible;
      const before = signer;
      signer = needs.signer();
      if (isWanted && !reading.isWanted) reading.start();
      else if (!isWanted && reading.isWanted) {
        reading.stop();
        void kept.saveAll();
      } else if (isWanted && signer !== before) {
        startOpening();
        // the relays may know who reads by the one before
        reading.again();
      } else if (answers.size > 0 && signer !== before) startOpening();
      takeBack();
      look();
    },
    async close() {
      isClosed = true;
      reading.stop();
      next.close();
      changed.clear();
      await kept.saveAll();
    },
  };
}
