import { randomBytes, toHex } from '../../../lib/crypto/bytes.ts';
import { pause } from '../../../lib/flow/clock.ts';
import type { PeopleInbox } from '../people/inbox/people-inbox.ts';
import {
  type BoxOperation,
  type BoxReply,
  BoxSilentError,
  type MigrationNeeds,
  requestPrivateMigration,
} from './box-line.ts';
import { type BoxRelays, type BoxRelaysNeeds, openBoxRelays } from './box-relays.ts';

type OpenBoxNeeds = Omit<BoxRelaysNeeds, 'hear'> &
  Pick<MigrationNeeds, 'signer' | 'node' | 'random' | 'publish'> & {
    /** Opens what the box answers, so that no signer is asked for it twice. */
    readonly inbox: Pick<PeopleInbox, 'hear' | 'onAnswer'>;
  };

/** A connection to one box, for as long as a caller has requests for it. */
export interface OpenBox extends Pick<BoxRelays, 'read' | 'close'> {
  /** Asks a second time when the box is silent. Rejects with a `BoxSilentError` after that. */
  ask(operation: BoxOperation): Promise<BoxReply>;
  /** The gift wraps that hold what boxes have said meanwhile. They are no history. */
  readonly answers: ReadonlySet<string>;
}

/** Many relays take 240 frames a minute from one address, and the person's own messages are to leave as well. */
const MOST_AT_ONCE = 150;
const PACE_MS = 1000;

export async function openBox(needs: OpenBoxNeeds): Promise<OpenBox> {
  const { signer, node, clock, random, publish, inbox } = needs;
  const relays = openBoxRelays({ ...needs, hear: inbox.hear });
  const answers = new Set<string>();
  const stopListening = inbox.onAnswer((_answer, copyId) => answers.add(copyId));
  let asked = 0;
  let askedAt = 0;

  async function askOnce(operation: BoxOperation): Promise<BoxReply> {
    const rest = askedAt + PACE_MS - clock.steadyMs();
    if (++asked > MOST_AT_ONCE && rest > 0) await pause(clock, rest);
    askedAt = clock.steadyMs();
    const nonce = toHex(randomBytes(8));
    return requestPrivateMigration(operation, {
      signer,
      node,
      nonce,
      clock,
      random,
      publish,
      onAnswer: inbox.onAnswer,
    });
  }

  await relays.ready;
  return {
    read: relays.read,
    answers,
    close() {
      stopListening();
      relays.close();
    },
    ask: (operation) =>
      askOnce(operation).catch((error) => {
        // it may have done its work: then it says "duplicate"
        if (error instanceof BoxSilentError) return askOnce(operation);
        throw error;
      }),
  };
}
