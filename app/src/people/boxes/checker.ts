/*
 * Follows what boxes and their keepers publish on relays and turns it into a sentence and, if
 * everything holds, a proof for each box that was turned on. `follow` compares the boxes that are
 * wanted with the running checks, stops and begins what differs and judges the rest again; it runs
 * at the start, when the contact book changes, at a steady interval and after a switch or restart.
 * Events pass through `takeClaim` or `takeStatus` into a `Check`, and `judge` then works out its
 * proof and text afresh. What must outlast a check goes to `kept`, and newer cards go to the
 * contact book.
 */
import { isRecord, isWholeNumber } from '../../../../lib/check.ts';
import { type Clock, every, nowSeconds } from '../../../../lib/flow/clock.ts';
import type { Life } from '../../../../lib/flow/life.ts';
import { createListeners } from '../../../../lib/flow/listeners.ts';
import { messageOf } from '../../../../lib/message-of.ts';
import type { NostrEvent } from '../../../../lib/nostr/event.ts';
import { cleanRelayUrl } from '../../../../lib/nostr/relay-url.ts';
import type { KeptMap } from '../../records/kept-map.ts';
import type { PoolView } from '../../relays/pool-view.ts';
import type { ContactBook, ContactBox } from '../contact-book.ts';
import { type BoxClaim, CLAIM_KIND, readBoxClaim } from './claim.ts';
import type { ProvedBox } from './migration-boxes.ts';
import { type BoxStatus, readBoxStatus, STATUS_KIND } from './status.ts';

/** A box whose public statements the person has chosen to follow: relays see that somebody asks for it. */
export interface BoxChecker {
  /**
   * Says what the person chose, not whether a check is running: the box may be on while its
   * contact card has expired.
   */
  isOn(box: ContactBox): boolean;
  /** Rejects with the sentence to show. */
  setOn(contact: string, box: ContactBox, isOn: boolean): Promise<void>;
  /** How it stands with it. */
  messageOf(box: ContactBox): string;
  /** Whether messages for somebody in the person's circle can be left at this relay, as a box of theirs has just proved. */
  isVerifiedBox(url: string): boolean;
  /** Those of which everything holds at this moment. */
  proved(): readonly ProvedBox[];
  /** What may be asked has changed: connections of before have ended. */
  restart(): void;
  onChange(listener: () => void): () => void;
}

/** By the key of the box: for whose card it was turned on, and what was heard of it. */
export type BoxCheck = { readonly contact: string; readonly claim: string } & Heard;

/**
 * The part of a check that survives a restart. Without it, a relay that holds back the newest
 * statement could bring an older one back to life.
 */
type Heard = {
  /** The last status that was believed. */
  readonly last: NostrEvent | null;
  /** The keeper's last word, also about another claim. */
  readonly latest?: BoxClaim | null;
  /** Another one of the same second says otherwise. */
  readonly hasRival?: boolean;
};

export type BoxCheckerNeeds = {
  readonly kept: KeptMap<BoxCheck>;
  readonly book: ContactBook;
  readonly clock: Clock;
  isBlocked(pubkey: string): boolean;
  /** Whether public relays may be reached. */
  mayAsk(): boolean;
  /**
   * Called once for each check, which owns the pool and closes it when it stops.
   */
  openPool(): Pick<PoolView, 'subscribe' | 'close'>;
};

/**
 * Limits both the checks that `follow` begins and what `setOn` accepts.
 */
const MOST_CHECKED = 32;
/**
 * Statuses and cards run out without an event, so the texts have to be judged again as time
 * passes.
 */
const LOOK_MS = 30_000;
const CHECKING = 'Checking the box and its keeper’s claim…';

/**
 * A record without contact and claim is dropped whole, while the other fields fall back to null or
 * false. `latest` needs a whole `createdAt` because `takeClaim` subtracts these times.
 */
export const readBoxCheck = (value: unknown): BoxCheck | null =>
  isRecord(value) && typeof value.contact === 'string' && typeof value.claim === 'string'
    ? {
        contact: value.contact,
        claim: value.claim,
        last: isRecord(value.last) ? (value.last as NostrEvent) : null,
        latest: isRecord(value.latest) && isWholeNumber(value.latest.createdAt) ? (value.latest as BoxClaim) : null,
        hasRival: value.hasRival === true,
      }
    : null;

/** What is heard of one box while it is being checked. */
type Check = {
  /**
   * As it stood when the check began. A newer card under the same claim doesn't restart the check,
   * so `verdict` looks the box up in the book again.
   */
  readonly box: ContactBox;
  readonly stop: () => void;
  /**
   * The claim whose id stands on the contact card; null until a relay has delivered it.
   */
  endorsed: BoxClaim | null;
  heard: Heard;
  /**
   * The newest one heard, not yet believed: `verdict` reads and checks it.
   */
  status: NostrEvent | null;
  /** Two statements of one second contradict each other, until a newer one comes. */
  hasConflict: boolean;
  hasAnswer: boolean;
  /**
   * Set only while `verdict` has read the status without an error, and cleared before each new
   * judgement.
   */
  proof: BoxStatus | null;
  text: string;
};

export function createBoxChecker(life: Life, needs: BoxCheckerNeeds): BoxChecker {
  const { kept, book, clock, isBlocked, mayAsk, openPool } = needs;
  const changes = createListeners('box checks');
  const checks = new Map<string, Check>();
  const now = () => nowSeconds(clock);

  /** Turned on for the card that holds now. */
  const isOn = ({ p, claim }: ContactBox) => {
    // A card that names another claim is another statement of the keeper, so the box counts as off
    // until it is turned on for that claim.
    const check = kept.all.get(p);
    return check !== undefined && check.claim === claim && !isBlocked(check.contact);
  };
  // A contact no longer in the book counts as expired at 0 and is therefore over; so is one that
  // expires this very second.
  const isOver = (pubkey: string) => (book.find(pubkey)?.expires ?? 0) <= now();

  function follow(): void {
    const wanted = new Map<string, ContactBox>();
    // When relays may not be asked, the list is empty, nothing is wanted and the loop below stops
    // every running check.
    for (const { pubkey, boxes } of mayAsk() ? book.list : []) {
      for (const box of boxes) if (isOn(box) && !isOver(pubkey) && wanted.size < MOST_CHECKED) wanted.set(box.p, box);
    }
    // A box that now has another claim is stopped here and begun anew below, because its filters
    // and its endorsed claim belong to the old one.
    for (const [p, { box, stop }] of checks) {
      if (wanted.get(p)?.claim === box.claim) continue;
      stop();
      checks.delete(p);
    }
    for (const [p, box] of wanted) if (!checks.has(p)) checks.set(p, begin(box));
    // Also judges checks that heard nothing new, since time or a changed entry in the book can
    // alter the outcome.
    for (const check of checks.values()) judge(check);
    changes.tell();
  }

  function begin(box: ContactBox): Check {
    const pool = openPool();
    const check: Check = {
      box,
      stop: () => pool.close(),
      endorsed: null,
      heard: kept.all.get(box.p) ?? { last: null },
      status: null,
      hasConflict: false,
      hasAnswer: false,
      proof: null,
      text: CHECKING,
    };
    // If `take` throws, the event is dropped before `judge`, and the check stays as it was.
    const hear = (take: (event: NostrEvent) => void) => (event: NostrEvent) => {
      try {
        take(event);
      } catch {
        return; // strangers can write there, too
      }
      judge(check);
      changes.tell();
    };
    const hearClaim = hear((event) => takeClaim(check, readBoxClaim(event, now())));
    // The claim is asked for by its id and not by its author, because the card gives the id while
    // the keeper's key is learned from the claim.
    const filters = [
      { kinds: [STATUS_KIND], authors: [box.p], limit: 8 },
      { kinds: [CLAIM_KIND], ids: [box.claim], limit: 1 },
    ];
    // Takes the status unread. A bad one is then shown with its reason by `verdict`, where a bad
    // claim is silently dropped.
    const hearStatus = hear((event) => takeStatus(check, event));
    pool.subscribe(
      filters,
      (event) => {
        // Has to be noted before `hearClaim` may set `endorsed`. This way the second subscription
        // is opened once, by the event that brought the endorsed claim.
        const isFirst = !check.endorsed;
        if (event.kind === STATUS_KIND) hearStatus(event);
        else hearClaim(event);
        // only the claim tells who else may speak of the box
        if (!isFirst || !check.endorsed) return;
        const { master } = check.endorsed;
        // Listens for the keeper's other claims about this box, which may replace, contradict or
        // retire the endorsed one.
        pool.subscribe([{ kinds: [CLAIM_KIND], authors: [master], '#d': [box.p], limit: 16 }], hearClaim);
      },
      () => {
        // Before this, a claim or status not yet seen may still be on its way, so `verdict`
        // doesn't report it as not found.
        check.hasAnswer = true;
        judge(check);
        changes.tell();
      },
    );
    return check;
  }

  function takeClaim(check: Check, claim: BoxClaim): void {
    const { box, heard } = check;
    if (claim.node !== box.p) return;
    // Must come before the comparison of keepers: until the endorsed claim is known, `master` is
    // undefined and other claims are dropped.
    if (claim.id === box.claim) check.endorsed = claim;
    const { master } = check.endorsed ?? {};
    if (claim.master !== master) return;
    // What was kept from another keeper doesn't count once the card endorses a claim of this one.
    const latest = heard.latest?.master === master ? heard.latest : null;
    // A repeated claim changes nothing, and a retirement is final: no later claim of the same
    // keeper undoes it.
    if (latest?.id === claim.id || latest?.isRetired) return;
    // A retirement or a first claim wins whatever its time. Otherwise, with the latest at 1000, a
    // claim of 1005 gives 5 and replaces it, another of 1000 gives 0 and becomes a rival, and one
    // of 990 gives -10 and is ignored.
    const lead = claim.isRetired || !latest ? 1 : claim.createdAt - latest.createdAt;
    if (lead > 0) learn(check, { latest: claim, hasRival: false });
    else if (lead === 0) learn(check, { hasRival: true });
  }

  // Updates the running check first and then the kept record, so a failed write costs only the
  // memory across restarts.
  function learn(check: Check, news: Partial<Heard>): void {
    const { p, claim } = check.box;
    check.heard = { ...check.heard, ...news };
    const { last, latest = null, hasRival = false } = check.heard;
    const { contact } = kept.all.get(p) ?? {};
    // The record is gone once the box was turned off. Writing here would turn it on again.
    if (contact === undefined) return;
    kept
      .set(p, { contact, claim, last, latest, hasRival })
      .catch((error) => console.warn('What was heard of a box could not be kept:', error));
  }

  function takeStatus(check: Check, event: NostrEvent): void {
    const { status, box } = check;
    // Leaves out other signers and anything older than the status at hand.
    if (event.pubkey !== box.p || (status && event.created_at < status.created_at)) return;
    // With a status of second 1000, one of 1000 with another id is a conflict and the first stays
    // in place. One of 1001 replaces it and ends the conflict.
    check.hasConflict = status?.created_at === event.created_at && status.id !== event.id;
    if (!check.hasConflict) check.status = event;
  }

  function judge(check: Check): void {
    // Cleared first because `verdict` leaves early in many cases, and an old proof must not stand
    // beside a new refusal.
    check.proof = null;
    check.text = verdict(check);
  }

  // The order matters: the keeper's word on the claim goes before the box's own status, and
  // contradictions are reported even before the relays have finished answering. Besides giving the
  // text it sets `check.proof` and may store what it learned.
  function verdict(check: Check): string {
    const { box, endorsed, status, hasConflict, hasAnswer } = check;
    const { last, latest, hasRival } = check.heard;
    if (latest?.isRetired) return 'This box’s keeper retired its claim.';
    if (hasRival) return 'Conflicting keeper claims; waiting for a newer statement.';
    if (latest && latest.id !== box.claim) return 'The box’s claim changed. Ask for a current contact card.';
    if (hasConflict) return 'Conflicting box status; waiting for a newer statement.';
    if (!hasAnswer) return CHECKING;
    if (!endorsed) return 'The claim on this contact card was not found.';
    if (!status) return 'No current signed box status was found.';
    try {
      const { contact = '' } = kept.all.get(box.p) ?? {};
      // The book may hold a higher serial than the box the check began with, and the higher one
      // must be the limit.
      const pinned = book.find(contact)?.boxes.find(({ p }) => p === box.p) ?? box;
      check.proof = readBoxStatus(status, { ...pinned, last }, endorsed, now());
      // Remembers the status as the floor against older ones. Comparing ids avoids a write at each
      // regular look.
      if (last?.id !== status.id) learn(check, { last: status });
      // Once the book has taken the new serial this no longer holds, so the same card is not noted
      // again and again.
      if (check.proof.node.serial > pinned.highestSerial) noteCard(contact, box, check.proof);
    } catch (error) {
      // The short errors of the readers end up here as part of the sentence shown to the person.
      return `Box status is not trusted: ${messageOf(error)}.`;
    }
    const { takesMessages, endpoint } = check.proof;
    // The proof stays set: the box is proved even though it offers no place for messages.
    if (!takesMessages) return 'The box’s drop tier is off.';
    return endpoint
      ? `Verified message endpoint: ${endpoint}`
      : 'The box has drops on, but advertises no message endpoint.';
  }

  function noteCard(contact: string, { p }: ContactBox, { card, node }: BoxStatus): void {
    book
      .noteNodeCard(contact, p, { card, highestSerial: node.serial, cardExpiresAt: node.expiresAt })
      .catch((error) => console.warn('The card of a box could not be kept:', error));
  }

  // Clearing the map matters as much as stopping, since `follow` begins a check only for boxes
  // that have no entry.
  function stopAll(): void {
    for (const { stop } of checks.values()) stop();
    checks.clear();
  }

  // What was turned on is known only after the records have opened, and the life may have ended
  // while waiting.
  void kept.opened.then(() => life.current() && follow());
  life.onClose(book.onChange(follow));
  life.onClose(every(clock, LOOK_MS, follow));
  life.onClose(stopAll);
  return {
    isOn,
    async setOn(contact, box, turnOn) {
      // Turning off stays possible for a blocked contact and for one whose card has expired.
      if (turnOn && isBlocked(contact)) throw new Error('This contact is blocked.');
      if (!book.find(contact)?.boxes.some(({ p }) => p === box.p))
        throw new Error('This contact no longer has that box.');
      if (turnOn && isOver(contact)) throw new Error('Add a current contact card before checking this box.');
      // A box that is already on may be turned on again at the limit, as it adds no further check.
      if (turnOn && !isOn(box) && checks.size >= MOST_CHECKED) {
        throw new Error(`Check at most ${MOST_CHECKED} boxes at once. Stop checking another box first.`);
      }
      // The order of the spread decides: an old record keeps `last`, `latest` and `hasRival`,
      // while contact and claim are replaced. Turning on again for a new claim thus doesn't forget
      // what was heard; turning off deletes it all.
      await kept.set(box.p, turnOn ? { last: null, ...kept.all.get(box.p), contact, claim: box.claim } : null);
      follow();
    },
    // A box can be on without a check, for example when its contact card has expired or relays may
    // not be asked.
    messageOf: (box) =>
      checks.get(box.p)?.text ?? (isOn(box) ? 'Waiting to check this box.' : 'Box status is not being checked.'),
    // `url` has to be in the form that `cleanRelayUrl` gives, as the endpoint is brought into that
    // form before comparing.
    isVerifiedBox: (url) =>
      [...checks.values()].some(({ proof }) => {
        // The time is compared here too, because a proof may run out between two regular looks.
        const endpoint = proof && proof.validUntil > now() ? proof.endpoint : null;
        return endpoint !== null && cleanRelayUrl(endpoint) === url;
      }),
    proved: () =>
      Array.from(checks.values()).flatMap(({ box, endorsed, proof }) => {
        const { contact } = kept.all.get(box.p) ?? {};
        // Unlike `isVerifiedBox`, this needs no endpoint, so a box that takes no messages can be
        // among them.
        const holds = proof && endorsed && contact !== undefined && proof.validUntil > now();
        return holds ? { node: box.p, contact, claim: endorsed, validUntil: proof.validUntil } : [];
      }),
    restart() {
      // Closing the old pools first makes `follow` open new ones for every box that is still
      // wanted.
      stopAll();
      follow();
    },
    onChange: changes.add,
  };
}
