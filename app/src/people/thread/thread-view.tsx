/*
 * Keeps one private thread on screen and joins it to the inbox and the composer. A fixed frame is
 * rendered once, and draw then fills its parts from the current subject, inbox and composer, reads
 * out news and marks messages as read. Typing redraws only the form and the notes above it.
 * Nothing is subscribed to the inbox or composer here, so the owner must call draw when they
 * change; the view itself redraws on a timer and when the page is looked at again.
 */
import { render } from 'preact';
import { type Clock, every } from '../../../../lib/flow/clock.ts';
import { isLookedAt } from '../../conversation/log/in-sight.ts';
import { createReadingPosition } from '../../conversation/log/reading-position.ts';
import { copyText } from '../../shell/copy-text.ts';
import type { Status } from '../../shell/status-line.ts';
import type { InboxStatus } from '../inbox/inbox-status.ts';
import type { PeopleInbox } from '../inbox/people-inbox.ts';
import type { InboxThread } from '../inbox/threads.ts';
import { messageAvailability } from '../write/message-availability.ts';
import type { MessageComposer } from '../write/message-composer.ts';
import type { WrittenPhase } from '../write/written-message.ts';
import type { DeliveryAction } from './delivery-line.ts';
import { canSend, ThreadForm } from './thread-form.tsx';
import { RequestBar, ThreadIntro, type ThreadSubject } from './thread-intro.tsx';
import { ThreadLog } from './thread-log.tsx';
import { threadLines } from './thread-model.ts';
import { createThreadNews } from './thread-news.ts';

/**
 * Inbox and composer are functions because the account may change while the view lives. They are
 * asked anew at each use and must not be kept.
 */
export type ThreadNeeds = {
  readonly clock: Clock;
  /** Of whoever acts here. Null while nobody does. */
  inbox(): Pick<PeopleInbox, 'threads' | 'status' | 'markRead'> | null;
  /** Null where nothing can be written. */
  composer(): MessageComposer | null;
  /** Does something about what keeps the person from writing. */
  mend(problem: InboxStatus['code']): void;
  say(status: Status): void;
};

/** The private messages of the account with one person at a time. */
export interface ThreadView {
  /** Null takes them off the screen. */
  show(subject: ThreadSubject | null): void;
  /** For whenever the account has other messages, or is another one. */
  draw(): void;
}

type Thread = Pick<InboxThread, 'peer' | 'messages' | 'unread'>;

const HALF_MINUTE_MS = 30_000;
/** Until then, nobody knows whether they can have it. */
const LEAVING: readonly WrittenPhase[] = ['checking', 'preparing', 'sending'];

export function createThreadView(element: HTMLElement, needs: ThreadNeeds): ThreadView {
  const { clock, inbox, composer, mend, say } = needs;
  const page = element.ownerDocument;
  let subject: ThreadSubject | null = null;
  /** The messages that the inbox was told about last. */
  let markedRead = '';

  // Comes before the lookups below, which rely on these elements. The frame is not rendered again,
  // so they stay the same for the life of the view.
  render(<Frame />, element);
  const part = (id: string) => element.querySelector(`#${id}`) as HTMLElement;
  const [viewport, intro, log] = [part('peopleThreadScroll'), part('peopleIntro'), part('peopleThreadLog')];
  const [notes, form] = [part('peopleThreadNotes'), part('peopleThreadForm')];
  const announce = createThreadNews(part('peopleThreadAnnounce'), clock);
  const position = createReadingPosition({ viewport, log, held: () => undefined, onMove() {} });
  const focusBox = () => form.querySelector('textarea')?.focus({ preventScroll: true });

  // A person without messages gets an empty thread, so that a first message can be written to
  // them.
  function threadWith(peer: string): Thread {
    const thread = inbox()?.threads.find((each) => each.peer === peer);
    return thread ?? { peer, messages: [], unread: 0 };
  }

  // Both retry and retrySync end in the composer's retry, which gets just the id.
  function act(action: DeliveryAction, id: string, anchor: HTMLElement): void {
    if (action === 'invite') subject?.invite?.(anchor);
    else if (action === 'edit') {
      // Changes the draft in the composer. The text reaches the box with the next form draw.
      composer()?.takeBack(id);
      focusBox();
    } else composer()?.retry(id);
  }

  function draw(): void {
    element.hidden = subject === null;
    if (!subject) return;
    // Held in a constant, so that the callbacks below keep the person they were drawn for when the
    // subject changes.
    const shown = subject;
    const thread = threadWith(shown.pubkey);
    const written = composer()?.writtenTo(shown.pubkey) ?? [];
    const lines = threadLines(thread, written, clock.nowMs());
    const copy = (text: string) => void copyText(page, text).then(say);
    log.setAttribute('aria-label', `Messages with ${shown.name}`);
    // Both renders can change the height of what scrolls, so they run inside the reading
    // position's keep.
    position.keep(() => {
      render(<ThreadIntro subject={shown} />, intro);
      // The key gives each person a fresh log. Without it, preact could carry component state from
      // one thread into the next.
      render(<ThreadLog key={shown.pubkey} lines={lines} actions={{ copy, act, canInvite: !!shown.invite }} />, log);
    });
    drawForm(shown);
    announce(shown.name, thread, written);
    markRead(thread);
  }

  /** Alone while somebody types. */
  function drawForm(shown: ThreadSubject): void {
    const { pubkey, name, isRequest } = shown;
    const status = inbox()?.status;
    const obstacle = messageAvailability(status);
    // Asked again instead of passed in, since typing calls this without a full draw.
    const written = composer()?.writtenTo(pubkey) ?? [];
    // A message in the phase sending is not named here; its line in the thread says enough. The
    // status here tells, for instance, that the signer is being waited for.
    const waiting = written.find(({ phase }) => phase === 'checking' || phase === 'preparing');
    render(
      <>
        {isRequest && <RequestBar subject={shown} />}
        {waiting && (
          <p class="thread-note passing" role="status">
            {waiting.status}
          </p>
        )}
        {obstacle && (
          <p class="thread-note">
            {obstacle.text}{' '}
            {obstacle.action && status && (
              <button class="link-button" type="button" onClick={() => mend(status.code)}>
                {obstacle.action}
              </button>
            )}
          </p>
        )}
      </>,
      notes,
    );

    // An obstacle hides the form, but the draft stays with the composer.
    form.hidden = obstacle !== null || !composer();
    const draft = {
      text: composer()?.draftFor(pubkey) ?? '',
      isBusy: written.some(({ phase }) => LEAVING.includes(phase)),
    };
    // Redrawing after each change brings the byte count, the button and the draft that send checks
    // up to date.
    const write = (text: string) => {
      composer()?.writeDraft(pubkey, text);
      drawForm(shown);
    };
    // The check is needed here too, because the Enter key calls this directly and a disabled
    // button does not stop it.
    const send = () => canSend(draft) && composer()?.sendDraft(pubkey);
    render(<ThreadForm key={pubkey} name={name} {...draft} write={write} send={send} />, form);
    // Assigned as a property, so each draw replaces the handler before it. An added listener would
    // pile up and send several times.
    form.onsubmit = (event) => {
      event.preventDefault();
      send();
      focusBox();
    };
    // The textarea gets no value from ThreadForm, so the text is set here when it differs: for
    // another person's draft, after sending, or after an edit.
    const box = form.querySelector('textarea');
    // the same text, written again, would move the caret
    if (box && box.value !== draft.text) box.value = draft.text;
  }

  function markRead({ peer, messages, unread }: Thread): void {
    const ids = messages.filter(({ author }) => author === peer).map(({ id }) => id);
    // The joined ids stand for what was reported. The same list is not reported again while unread
    // still waits to be updated, but one more message makes a new list.
    const heard = ids.join();
    // Being out of sight returns before anything is remembered, so a later draw can still report
    // these messages.
    if (unread === 0 || heard === markedRead || !isLookedAt(viewport)) return;
    markedRead = heard;
    void inbox()?.markRead(new Set(ids));
  }

  every(clock, HALF_MINUTE_MS, draw); // yesterday was today
  // Coming back to the page draws again, and that is when messages which arrived out of sight get
  // marked as read.
  page.addEventListener('visibilitychange', draw);
  page.defaultView?.addEventListener('focus', draw);
  // There is no subject yet, so this first draw just hides the element.
  draw();

  return {
    show(next) {
      // Must be compared before the subject is replaced. The same person may come again with a new
      // name or picture.
      const isOther = next?.pubkey !== subject?.pubkey;
      subject = next;
      if (isOther) markedRead = '';
      draw();
      // For the same person it ends here, so an update does not take the focus or move the reading
      // position.
      if (!isOther || !next) return;
      position.follow();
      focusBox();
      // whoever looks at what a stranger wrote tells nobody
      if (!next.isRequest) composer()?.prepare(next.pubkey);
    },
    draw,
  };
}

/**
 * Empty containers that draw fills. The log itself is not live, because the paragraph for-ears
 * reads out what is new; otherwise messages could be heard twice.
 */
const Frame = () => (
  <>
    {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard must be able to scroll it */}
    <section id="peopleThreadScroll" class="chat-viewport" aria-label="Conversation" tabIndex={0}>
      <div id="peopleIntro" class="empty thread-intro" />
      <div id="peopleThreadLog" class="chat-log" role="log" aria-live="off" />
    </section>
    <p id="peopleThreadAnnounce" class="for-ears" aria-live="polite" />
    <div id="peopleThreadNotes" class="thread-notes" />
    <form id="peopleThreadForm" class="composer" />
  </>
);
