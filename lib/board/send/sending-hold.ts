import { messageOf } from '../../message-of.ts';
import { isEditTooLarge } from '../document/edit-size.ts';
import { isAboutDate } from '../relays/send-event.ts';
import type { RelayRow } from '../store/sent-rows.ts';
import { isRefusing, relayWords } from './relay-health.ts';

/** Why the edits of this device do not leave it. */
export type SendingHold = {
  /** "silent": a relay does not answer yet that has to be heard first. */
  readonly why: 'clock' | 'refused' | 'silent' | 'too-large' | 'other';
  /** For the log. */
  readonly reason: string;
  /** What a relay gives as its reason. */
  readonly said?: string;
};

export function holdOfFailure(error: unknown): SendingHold {
  const reason = messageOf(error);
  const why = reason.startsWith('Sender clock is held') ? 'clock' : isEditTooLarge(error) ? 'too-large' : 'other';
  return { why, reason };
}

/** Null as long as one of the relays that are heard may take edits. `refusals`: what relays have said last. */
export function holdOfRefusals(heard: readonly RelayRow[], refusals: ReadonlyMap<string, string>): SendingHold | null {
  const words = heard.map((row) => refusals.get(row.relay) ?? (isRefusing(row) ? relayWords(row) : null));
  if (words.length === 0 || words.includes(null)) return null;
  const said = words.find((each) => each) ?? '';
  const reason = `No relay takes the board’s changes (${said || 'they are not kept'})`;
  return { why: isAboutDate(said) ? 'clock' : 'refused', reason, ...(said && { said }) };
}
