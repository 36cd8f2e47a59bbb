import { nowSeconds } from '../../../../lib/flow/clock.ts';
import { createListeners } from '../../../../lib/flow/listeners.ts';
import type { VerificationStatus } from '../../../../lib/room/wire/safety-words.ts';
import { labelsToDecide } from '../../conversation/log/person-label.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import type { CheckChip } from '../../people/check-chip.tsx';
import { contactVerificationLabel } from '../../people/check-line.ts';
import type { KnownPeople } from '../../people/known-people.ts';
import { NO_CONTACTS } from '../../signer-contacts/view.ts';
import type { ChannelCheck } from './channel-checks.ts';
import { createRoomChecks } from './room-checks.ts';
import { showVerifyDialog } from './verify-dialog.tsx';

/** Whether the others in a room are who they seem to be. */
export interface KeyChecks {
  /** The mark beside a member's name. Null for the person themselves, and for people who are not here. */
  chipOf(participant: string): CheckChip | null;
  /** Has the person and another member read words to each other. `name` counts for one who is not here yet. */
  compare(participant: string, name: string): void;
  /** Who has asked this person to, and waits for an answer. */
  asking(): readonly string[];
  onChange(listener: () => void): () => void;
}

export function followKeyChecks(room: OpenRoom, known: KnownPeople): KeyChecks {
  const { session, page } = room;
  const { clock, seconds, window } = page;
  const changes = createListeners('key checks');
  const checks = createRoomChecks(room, known.isBlocked);
  /** How it stands, until something changes. */
  let seen: { readonly chips: ReadonlyMap<string, CheckChip>; readonly asking: readonly string[] } | null = null;
  let stopWaiting = () => {};

  function changed(): void {
    seen = null;
    changes.tell();
  }

  /** The people whom the account knows. Null for a person who is here by name alone. */
  const ownPeople = () => (known.current?.account === session.participant ? known.current : null);

  function statusHere(participant: string, name: string, compared: readonly ChannelCheck[]): VerificationStatus {
    const people = ownPeople();
    if (people) return people.verified.statusOf(participant, name);
    const verifiedAt = compared.findLast(({ checkedAt }) => checkedAt !== undefined)?.checkedAt;
    return verifiedAt === undefined ? { status: 'unknown' } : { status: 'verified', verifiedAt };
  }

  function chipFor(participant: string, name: string, compared: readonly ChannelCheck[]): CheckChip {
    const { view: contacts, find } = ownPeople()?.signerContacts ?? { view: NO_CONTACTS, find: () => null };
    const here = statusHere(participant, name, compared);
    const label = contactVerificationLabel({ contacts, contact: find(participant), pubkey: participant, here });
    const compare = known.isBlocked(participant) ? null : () => open(participant, name);
    if (!compare || !compared.some(isAsking)) {
      return { ...label, compare, isQuiet: label.status === 'verified' || label.label === 'not checked' };
    }
    const title = 'They asked to compare words. Open to accept or decline.';
    return { status: label.status, label: 'check requested', title, compare, isQuiet: false };
  }

  const isAsking = (check: ChannelCheck) =>
    check.request.to === session.participant && !check.acceptance && !checks.isOver(check);

  function look(): NonNullable<typeof seen> {
    if (seen) return seen;
    const all = checks.byPeer();
    // a question without an answer runs out by itself
    const ends = [...all.values()].flat().flatMap((check) => (isAsking(check) ? [check.request.expiresAt] : []));
    stopWaiting();
    if (ends.length > 0) stopWaiting = clock.later(changed, (Math.min(...ends) - nowSeconds(clock)) * 1000);
    const [, ...others] = session.participants();
    const chips = new Map(
      others.map(({ participant, name }) => [
        participant,
        chipFor(participant, name ?? '', all.get(participant) ?? []),
      ]),
    );
    const asking = [...all].flatMap(([peer, of]) => (of.some(isAsking) && !known.isBlocked(peer) ? [peer] : []));
    seen = { chips, asking };
    return seen;
  }

  function open(peer: string, name: string): void {
    const people = ownPeople();
    showVerifyDialog(window.document, {
      checks,
      peer,
      name: labelsToDecide(session)(peer, name),
      seconds,
      life: room,
      checkedAs: statusHere(peer, name, checks.with(peer)).status === 'key-changed' ? name : null,
      onCompared: async () => people?.verified.save(peer, name),
    });
  }

  for (const source of [checks, session, known]) room.onClose(source.onChange(changed));
  room.onClose(() => stopWaiting());
  return {
    chipOf: (participant) => look().chips.get(participant) ?? null,
    compare(participant, name) {
      const person = session.participants().find((each) => each.participant === participant);
      if (!known.isBlocked(participant)) open(participant, person?.name ?? name);
    },
    asking: () => look().asking,
    onChange: changes.add,
  };
}
