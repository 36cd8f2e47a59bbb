/*
 * Keeps who is chosen in People and draws them in three places: the bar, the thread beside it
 * through `show`, and an info sheet at the side. The caller hands in news with `draw(entry)`, and
 * any change of state in here ends in the inner `draw`, which brings the three up to date
 * together. Actions come from the current offers and the messaging rules, and those that take time
 * go through `run`, one at a time. How they went is told in the sheet while it is open, and
 * otherwise through `say`.
 */
import { render } from 'preact';
import type { Clock } from '../../../../lib/flow/clock.ts';
import { createLife, type Life } from '../../../../lib/flow/life.ts';
import { messageOf } from '../../../../lib/message-of.ts';
import { dayLabel } from '../../../../lib/ui/dates.ts';
import { openSheet, type Sheet } from '../../../../lib/ui/sheet.ts';
import { npubOf } from '../../account/short-npub.ts';
import type { PeoplePictures } from '../../pictures/people-pictures.ts';
import { isCopied } from '../../shell/copy-text.ts';
import type { Status } from '../../shell/status-line.ts';
import { contactCheckLine } from '../check-line.ts';
import type { PeopleEntry } from '../directory.ts';
import type { KnownPeople } from '../known-people.ts';
import type { MessagingRules } from '../rules.ts';
import type { ThreadSubject } from '../thread/thread-intro.tsx';
import type { ChosenPerson, Outcome, PeopleOffers } from './host.ts';
import { personSubtitle, titleOf } from './people-sections.ts';
import { type CardItem, type PersonActions, PersonBar } from './person-bar.tsx';
import { PersonInfo } from './person-info.tsx';

export type ChosenPersonNeeds = {
  /** `peopleBar` of the page's own markup. */
  readonly bar: HTMLElement;
  readonly clock: Clock;
  readonly known: Pick<KnownPeople, 'current'>;
  readonly offers: PeopleOffers;
  readonly rules: MessagingRules;
  readonly pictures: Pick<PeoplePictures, 'at'>;
  /** Writes somebody a Nostr message. */
  write(pubkey: string, text: string): void;
  /** Shows what was written with somebody. Told with all news; null while nobody is chosen. */
  show(person: ThreadSubject | null): void;
  /** Tells the person how something went that they did here. */
  say(status: Status): void;
  /** Back to the list, where the note stands then, as long as it holds. */
  leave(note: string, holds?: () => boolean): void;
};

/** Who stands over the conversation, with all that can be done with them. */
export interface ChosenPersonView {
  /** Null while nobody is chosen. */
  draw(entry: PeopleEntry | null): void;
  closeInfo(): void;
}

/**
 * Sent as a message to the other person when an invitation calls `tellThem`, so it is written from
 * the sender's point of view.
 */
const INVITED = 'I’ve invited you to a private chat on Quendle.';

export function createChosenPerson(needs: ChosenPersonNeeds): ChosenPersonView {
  const { bar, clock, known, offers, rules, pictures, write, show, say, leave } = needs;
  const page = bar.ownerDocument;
  // The life lasts as long as the same person stays chosen, through any number of new entries for
  // them. The info sheet hangs on it.
  let chosen: { readonly entry: PeopleEntry; readonly life: Life } | null = null;
  let info: Sheet | null = null;
  // Belongs to the view and not to the person, so it stays set when somebody else is chosen while
  // an action still runs.
  let isBusy = false;
  /** How the last action went that was begun beside the conversation. */
  let note = '';

  function draw(): void {
    if (!chosen) {
      render(null, bar);
      show(null);
      return;
    }
    const shown = about(chosen.entry);
    const { pubkey, name, picture, isRequest, actions } = shown;
    render(<PersonBar {...shown} isInfoOpen={info !== null} />, bar);
    show({
      pubkey,
      name,
      picture,
      isRequest,
      met: isRequest ? (offers.current.metInRoom?.(pubkey) ?? null) : null,
      address: chosen.entry.address,
      ...(actions.openChat && { openChat: actions.openChat }),
      ...(actions.invite && {
        // Presses the menu button in the bar, so the thread needs no menu of its own. The button
        // is looked up at the press, since the bar is rendered again and again.
        invite: () => bar.querySelector<HTMLElement>('[popovertarget="peopleInviteMenu"]')?.click(),
      }),
      showInfo: actions.showInfo,
      block: actions.block,
    });
    // The sheet has a view of its own, which rendering the bar does not reach.
    info?.redraw();
  }

  /** What both the bar and the panel beside the conversation show. */
  function about(entry: PeopleEntry) {
    const { pubkey, isRequest, hasChat } = entry;
    return {
      pubkey,
      isRequest,
      isBusy,
      name: titleOf(entry),
      actions: actionsFor(entry),
      picture: entry.picture === null ? null : pictures.at(entry.picture),
      obstacle: hasChat ? null : rules.whyCannotMessage(pubkey),
    };
  }

  function actionsFor(entry: PeopleEntry): PersonActions {
    const { pubkey, isRequest, hasChat } = entry;
    const person: ChosenPerson = { pubkey, name: titleOf(entry) };
    const { invitePrivateChat, invite, call, checkWords, showMyCard, pasteCard } = offers.current;
    // Somebody with a chat can be called whatever the rules say; others only when no rule stands
    // against messaging them.
    const isCallable = hasChat || rules.whyCannotMessage(pubkey) === null;
    const tellThem = () => write(pubkey, INVITED);
    // Turns an action into a press handler that goes through `run`, so it is dropped while another
    // is still going.
    const starts = (work: () => Outcome) => () => void run(work);
    return {
      leave: () => leave(''),
      showInfo: openInfo,
      copyKey: () => void copyKey(pubkey),
      block: () => void block(entry),
      openChat: offers.chats.get(pubkey)?.open,
      call: call && isCallable ? (video) => void run(() => call(person, video)) : undefined,
      invite:
        invitePrivateChat || invite
          ? {
              // A function, so the options are worked out when the menu asks for them and not at
              // each drawing.
              options: () => rules.inviteOptions(pubkey, hasChat),
              toPrivateChat: invitePrivateChat && starts(() => invitePrivateChat(person, tellThem)),
              toRoom: invite && starts(() => invite(person, tellThem)),
            }
          : undefined,
      checkWords: checkWords && !isRequest ? starts(() => checkWords(person)) : undefined,
      cards: showMyCard && pasteCard && !hasChat && rules.needsCard(pubkey) ? cardItems(showMyCard, pasteCard) : [],
    };
  }

  const cardItems = (showMyCard: () => void, pasteCard: () => void): readonly CardItem[] => [
    { label: 'Show my card', icon: 'qr', run: showMyCard },
    { label: 'Paste a contact card…', icon: 'personAdd', run: pasteCard },
  ];

  function tell(status: Status): void {
    if (!info) {
      say(status);
      return;
    }
    // The sheet has room for the text alone, so the kind of the status is dropped here.
    note = status.text;
    draw();
  }

  async function run(work: () => Outcome): Promise<void> {
    // A second press is ignored rather than queued.
    if (isBusy) return;
    isBusy = true;
    draw();
    // A rejection is turned into its message, so it is told in the same way as a problem that the
    // action returned. A falsy outcome means that there is nothing to tell.
    const problem = await work().catch(messageOf);
    isBusy = false;
    draw();
    if (problem) tell({ kind: 'problem', text: problem });
  }

  async function copyKey(pubkey: string): Promise<void> {
    if (await isCopied(page, npubOf(pubkey))) tell({ kind: 'done', text: 'Public key copied.' });
    else tell({ kind: 'problem', text: 'Copying is not allowed here.' });
  }

  async function block(entry: PeopleEntry): Promise<void> {
    const { pubkey } = entry;
    try {
      // Leaving waits for the block to be kept; if that fails, the person stays chosen and hears
      // why. The note in the list holds while the block does: after unblocking, or when there are
      // no known people, the check gives false.
      await known.current?.blocks.block(pubkey);
      leave(
        `${titleOf(entry)} is blocked on this device. Settings › Privacy lists who you have blocked.`,
        () => known.current?.blocks.has(pubkey) === true,
      );
    } catch (error) {
      tell({ kind: 'problem', text: messageOf(error) });
    }
  }

  function openInfo(): void {
    if (!chosen) return;
    info = openSheet(page, {
      id: 'peopleInfo',
      label: 'peopleInfoTitle',
      atSide: true,
      life: chosen.life,
      focus: '#peopleInfoTitle',
      view(sheet) {
        // Runs however the sheet was closed. Without the reset, `tell` would go on writing into a
        // sheet that is gone, and an old note would show when it is next opened.
        sheet.onClose(() => {
          info = null;
          note = '';
          draw();
        });
        // Reads `chosen` at each redraw, so the sheet shows the latest entry and not the one it
        // was opened with.
        return () => <>{chosen && infoAbout(chosen.entry, sheet.close)}</>;
      },
    });
    // `info` is set only once `openSheet` has returned, so the bar needs another drawing to show
    // the sheet as open.
    draw();
  }

  function infoAbout(entry: PeopleEntry, close: () => void) {
    const people = known.current;
    if (!people) return null;
    const { pubkey, name, thread, isChecked } = entry;
    const { sharedRooms, sentInvitations } = offers.current;
    const { view: contacts, find } = people.signerContacts;
    const here = people.verified.statusOf(pubkey, name ?? '');
    // An invitation without a time gets an empty day rather than a made-up one.
    const invitations = (sentInvitations?.(pubkey) ?? []).map((each) => ({
      ...each,
      day: each.at === null ? '' : dayLabel(each.at, clock.nowMs()),
    }));
    return (
      <PersonInfo
        {...about(entry)}
        isChecked={isChecked}
        note={note}
        invitations={invitations}
        close={close}
        subtitle={thread ? '' : personSubtitle(entry)}
        chat={offers.chats.get(pubkey) ?? null}
        rooms={sharedRooms?.(pubkey) ?? []}
        check={contactCheckLine({ contacts, contact: find(pubkey), pubkey, here })}
      />
    );
  }

  return {
    draw(entry) {
      const before = chosen;
      // Compared by pubkey, as news about the same person comes as another entry. A match also
      // means that `before` exists, so its life can be carried over.
      const isSame = entry !== null && entry.pubkey === before?.entry.pubkey;
      chosen = entry && { entry, life: isSame ? before.life : createLife() };
      // The old life is closed after `chosen` has changed, so a drawing set off by the closing
      // sheet finds the new person, or nobody, instead of the one just left.
      if (!isSame) void before?.life.close();
      draw();
    },
    // Leaves the person chosen, and the focus is not handed back.
    closeInfo: () => info?.close({ returnFocus: false }),
  };
}
