import { type Clock, nowSeconds } from '../../../../lib/flow/clock.ts';
import type { Life } from '../../../../lib/flow/life.ts';
import { messageOf } from '../../../../lib/message-of.ts';
import type { EventSigner, NostrEvent } from '../../../../lib/nostr/event.ts';
import { inboxRelayListTemplate } from '../../../../lib/nostr/inbox-relays.ts';
import { signAsAccount } from '../../../../lib/nostr/sign-exactly.ts';
import { draft } from '../../../../lib/ui/draft.ts';
import { openSheet, type Sheet } from '../../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../../lib/ui/sheet-page.tsx';
import type { NostrDirectory, PublishedInbox } from './directory.ts';

export type InboxRelaysNeeds = {
  readonly document: Document;
  readonly clock: Clock;
  /** Whose inbox it is, and how long they act here. */
  readonly account: string;
  readonly life: Pick<Life, 'signal'>;
  readonly directory: NostrDirectory;
  /** Offered to whoever has published none. */
  readonly defaults: readonly string[];
  readonly signer: EventSigner;
  /** To where others look for it, and to these relays. */
  publish(list: NostrEvent, relays: readonly string[]): Promise<unknown>;
};

const LOOKING = 'Looking up your list…';
const DEFAULTS_READY =
  'Public defaults are ready. Save them to receive Nostr messages and invitations, or edit the list.';
const UNCHECKED =
  'Your inbox relay list could not be checked. Close and reopen this page to retry before replacing it.';
const SAVED = 'Your Nostr inbox relays were published.';
const OTHER_ACCOUNT = 'your signer signed for another account, or changed the list';

/** Lets people say on which relays private messages reach them. */
export function openInboxRelaySettings(needs: InboxRelaysNeeds): void {
  openSheet(needs.document, {
    id: 'dmRelaySettings',
    label: 'dmRelayTitle',
    life: needs.life,
    closedBy: 'closerequest',
    view: (sheet) => relaysIn(sheet, needs),
  });
}

function relaysIn(sheet: Sheet, { clock, account, directory, defaults, signer, publish }: InboxRelaysNeeds) {
  const { dialog, current, onClose, redraw } = sheet;
  /** Null as long as nobody knows what would be replaced. */
  let inbox: PublishedInbox | null = null;
  let status = LOOKING;
  let isProblem = false;
  let isSaving = false;

  function say(text: string, how = { isProblem: false }): void {
    status = text;
    isProblem = how.isProblem;
    redraw();
  }

  async function look(): Promise<void> {
    const found = (await directory.lookUp([account]).catch(() => null))?.get(account) ?? null;
    if (!current() || (inbox && (found?.createdAt ?? 0) <= inbox.createdAt)) return;
    inbox = found;
    if (!found) say(UNCHECKED, { isProblem: true });
    else say(found.relays.length > 0 ? '' : DEFAULTS_READY);
  }

  async function save(event: SubmitEvent): Promise<void> {
    event.preventDefault();
    if (!inbox || isSaving) return;
    isSaving = true;
    say('Saving…');
    try {
      const relays = (dialog.querySelector('textarea')?.value ?? '').split(/[\s,]+/).filter(Boolean);
      // in the same second the older one could win
      const wanted = inboxRelayListTemplate(relays, Math.max(nowSeconds(clock), inbox.createdAt + 1));
      const list = await signAsAccount(signer, wanted, OTHER_ACCOUNT);
      await publish(list, relays);
      directory.learn(list);
      inbox = { relays, createdAt: list.created_at };
      say(SAVED);
    } catch (error) {
      say(`Not saved: ${messageOf(error).replace(/\.$/, '')}.`, { isProblem: true });
    } finally {
      isSaving = false;
      redraw();
    }
  }

  // an answer that comes late, or a list from another device
  onClose(directory.onNews((pubkey) => pubkey === account && void look()));
  void look();
  return () => (
    <form autocomplete="off" noValidate onSubmit={(event) => void sheet.stayOpenFor(save(event))}>
      <SheetPage
        id="dmRelayTitle"
        title="Inbox relays"
        close={() => sheet.close()}
        buttons={
          <button id="dmRelaySave" class="primary" type="submit" disabled={!inbox || isSaving}>
            Save
          </button>
        }
      >
        <p>Private Nostr messages and invitations reach you on these relays. Everybody can see the list.</p>
        <div class="field">
          <label for="dmRelayList">One relay a line</label>
          <textarea
            id="dmRelayList"
            ref={draft(inbox ? (inbox.relays.length > 0 ? inbox.relays : defaults).join('\n') : '')}
            rows={4}
            spellcheck={false}
            dir="ltr"
            disabled={!inbox}
            aria-describedby="dmRelayStatus"
          />
          <p id="dmRelayStatus" class={isProblem ? 'error' : 'hint'} role="status">
            {status}
          </p>
        </div>
      </SheetPage>
    </form>
  );
}
