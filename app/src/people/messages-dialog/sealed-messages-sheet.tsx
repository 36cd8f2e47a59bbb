/*
 * Draws a sheet with a load button, a status line and a list of messages, while the caller
 * supplies the words and the source. Nothing is read until the load button is pressed, which
 * creates the list through `find` and starts a reading. From then on the list calls `sheet.redraw`
 * whenever it changes, and the view reads its current state anew. Opening a message goes through
 * the same list, after which the focus is put back into its row.
 */
import type { Clock, Seconds } from '../../../../lib/flow/clock.ts';
import type { Life } from '../../../../lib/flow/life.ts';
import { formatExactTime } from '../../../../lib/ui/dates.ts';
import { openSheet, type Sheet } from '../../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../../lib/ui/sheet-page.tsx';
import type { SealedMessage, SealedMessages } from './sealed-messages.ts';

export type MessagesSheetNeeds<Content> = {
  readonly document: Document;
  readonly clock: Clock;
  /** Of the account whose messages they are. */
  readonly life: Pick<Life, 'signal'>;
  /** All ids begin with it. */
  readonly id: string;
  readonly title: string;
  /** Before anything is read. */
  readonly lead: string;
  /** Holds for all of them. */
  readonly note?: string;
  readonly loadLabel: string;
  /** Once something was read. */
  readonly reloadLabel?: string;
  /**
   * Called once for a sheet, at the first press. It gets the sheet as its life, so the list ends
   * when the sheet closes.
   */
  find(life: Pick<Life, 'current' | 'onClose'>, onChange: () => void): SealedMessages<Content>;
  /**
   * Asked for once there is a list; until then `lead` stands in the same place.
   */
  statusOf(messages: SealedMessages<Content>): string;
  wordsOf(message: SealedMessage<Content>): MessageWords;
};

export type MessageWords = {
  /** Who wrote it, or what it is. */
  readonly from: string;
  /** Undefined when it is not known. */
  readonly sentAt?: Seconds;
  /**
   * Undefined leaves the paragraph out, while an empty text still gets one.
   */
  readonly text?: string;
  readonly line: string;
  /** What can be done with it, once it is open. The sheet closes first. */
  readonly next?: { readonly label: string; run(): void };
};

/** Shows what relays hold for the account. Nothing is asked of them or of the signer without a press. */
export function openMessagesSheet<Content>(needs: MessagesSheetNeeds<Content>): void {
  openSheet(needs.document, {
    id: `${needs.id}Dialog`,
    label: `${needs.id}Title`,
    life: needs.life,
    closedBy: 'closerequest',
    focus: `#${needs.id}Load`,
    view: (sheet) => messagesIn(sheet, needs),
  });
}

function messagesIn<Content>(sheet: Sheet, needs: MessagesSheetNeeds<Content>) {
  const { id, title, lead, note, loadLabel, reloadLabel = loadLabel, find, statusOf, wordsOf, clock } = needs;
  let messages: SealedMessages<Content> | null = null;

  function load(): void {
    // Later presses keep the same list, so opened messages stay open and a reading can go on where
    // the last one stopped.
    messages ??= find(sheet, sheet.redraw);
    void messages.read();
  }

  async function open(message: string): Promise<void> {
    // The first match in the row wins: the text of an opened message, the button to try again
    // after a refusal, or the button that leads on from a kept invitation. A dismissed invitation
    // has none of these, and the focus is not set.
    await messages?.open(message);
    // the button that had the focus is gone
    sheet.dialog.querySelector<HTMLElement>(`#sealed-${message} :is([tabindex], button)`)?.focus();
  }

  // The sender chooses the time, and a date holds at most 8.64e15 milliseconds. 9007199254740991
  // seconds is far beyond that and gives NaN, which must be caught before formatting.
  const timeOf = (seconds: Seconds) =>
    Number.isNaN(new Date(seconds * 1000).getTime())
      ? 'Message date unavailable'
      : formatExactTime(seconds, clock.nowMs());

  return () => (
    <SheetPage
      id={`${id}Title`}
      title={title}
      close={() => sheet.close()}
      closeId={`${id}Close`}
      buttons={
        <button
          id={`${id}Load`}
          class="primary"
          type="button"
          disabled={messages?.reading === 'running' || messages?.isOpening}
          onClick={load}
        >
          {messages ? reloadLabel : loadLabel}
        </button>
      }
    >
      <p id={`${id}Status`} class="hint" role="status">
        {messages ? statusOf(messages) : lead}
      </p>
      {note && <p class="hint">{note}</p>}
      <ul id={`${id}List`} class="sealed-messages">
        {messages?.all.map((message) => {
          const { from, sentAt, text, line, next } = wordsOf(message);
          return (
            <li key={message.id} id={`sealed-${message.id}`}>
              <p class="sealed-from">{sentAt === undefined ? from : `${from} · ${timeOf(sentAt)}`}</p>
              {text !== undefined && (
                <p class="sealed-text" dir="auto" tabIndex={-1}>
                  {text}
                </p>
              )}
              <p class="hint">{line}</p>
              {message.state !== 'opened' && (
                <button type="button" disabled={messages?.isOpening} onClick={() => void open(message.id)}>
                  {message.state === 'refused' ? 'Try opening again' : 'Open message'}
                </button>
              )}
              {next && (
                <button
                  type="button"
                  onClick={() => {
                    // The sheet does not hand the focus back, as `run` takes the person elsewhere.
                    sheet.close({ returnFocus: false });
                    next.run();
                  }}
                >
                  {next.label}
                </button>
              )}
            </li>
          );
        })}
      </ul>
    </SheetPage>
  );
}
