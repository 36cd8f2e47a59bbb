import { isHexKey, isPositiveInteger } from '../../check.ts';
import { fromHex } from '../../crypto/bytes.ts';
import { boxEventsUrl } from '../../device-link/card.ts';
import type { Lock } from '../../flow/lock.ts';
import type { SealingSigner } from '../../gift-wrap/seal-copy.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import type { ConfirmedState } from '../custody/types.ts';
import type { KeeperInboxPermission } from '../formats/inbox-permission.ts';
import { ensure } from './ensure.ts';
import { withStorageJournal } from './membership-journal.ts';
import {
  type AttemptNeeds,
  createRequestAttempts,
  type RequestAttempts,
  type RevocationRecordView,
} from './request-attempts.ts';
import {
  type RequestAuthor,
  type RequestPublication,
  sendRevocationRequest,
  wrapRevocationRequest,
} from './send-request.ts';
import type { PrivateDestination, RevocationAttempt } from './standalone-state.ts';

/** Asks keepers to take out lost devices, and never asks twice without the person's word. */
interface RevocationOutbox<Way> {
  records(): Promise<ConfirmedState<readonly RevocationRecordView[]>>;
  /** The first request. When there was one already, only tells what became of it. */
  send(operation: string, way: Way): Promise<ConfirmedState<RevocationRecordView>>;
  /** Makes another attempt, after the one that the person has seen. */
  retry(operation: string, revision: number, way: Way): Promise<ConfirmedState<RevocationRecordView>>;
}

type Sender = { readonly signer: SealingSigner; readonly random: () => number };

/** The way over relays. */
export type PublicWay = Sender & {
  /** The relays on which a person reads private messages. Fails when no relay has answered. */
  relaysOf(keeper: string): Promise<readonly string[]>;
  publish(publication: RequestPublication): Promise<void>;
};

/** The way to the keeper's home server, and nowhere else. */
export type PrivateWay = Sender & {
  readonly routeId: string;
  readonly permission: KeeperInboxPermission;
  /** Stops once `current` ends. */
  deposit(wrap: NostrEvent, current: () => boolean): Promise<void>;
};

/** The name of the lock under which a request is sent. */
export const storageRequestLock = (persona: string, operation: string): string =>
  `quendle.admin-storage-request.${persona}.${operation}`;

type OutboxNeeds = AttemptNeeds & { readonly lock: Lock };

/** The outbox of requests to the keepers of groups. */
export function createRevocationOutbox(needs: OutboxNeeds): RevocationOutbox<PublicWay> {
  const attempts = createRequestAttempts(needs);
  return outboxOver(needs, attempts, async (operation, revision, way, authorOf) => {
    const begun = await attempts.begin(operation, revision);
    if (begun.state !== 'active') return begun;
    const { view, next } = begun.value;
    if (!next) return { ...begun, value: view };
    const author = authorOf(next.attempt);
    const relays = await way.relaysOf(next.request.keeper);
    author.mustGoOn();
    await sendRevocationRequest(next.request, author, relays, way.publish);
    return attempts.confirm(operation, next.attempt);
  });
}

/** The outbox of requests to the keepers of home servers, for groups without a keeper. Relays never see these requests. */
export function createStorageOutbox(needs: OutboxNeeds): RevocationOutbox<PrivateWay> {
  const attempts = createRequestAttempts(needs, withStorageJournal);
  return outboxOver(needs, attempts, async (operation, revision, way, authorOf) => {
    const begun = await attempts.begin(operation, revision, destinationOf(way));
    if (begun.state !== 'active') return begun;
    const { view, next } = begun.value;
    if (!next) return { ...begun, value: view };
    const author = authorOf(next.attempt);
    const wrap = next.attempt.wrap ?? (await wrapRevocationRequest(next.request, author));
    const kept = await attempts.keepWrap(operation, next.attempt, wrap);
    if (kept.state !== 'active') return kept;
    await way.deposit(wrap, author.current);
    author.mustGoOn();
    return attempts.confirm(operation, kept.value);
  });
}

function destinationOf({ routeId, permission }: PrivateWay): PrivateDestination {
  const { event, node, keeper, device } = permission;
  const eventUrl = boxEventsUrl(fromHex(node));
  return { routeId, eventUrl, node, keeper, permissionId: event.id, transmittingDevice: device };
}

/** The person who asks, as long as the attempt counts. */
type AttemptAuthor = RequestAuthor & { mustGoOn(): void };

type Ask<Way> = (
  operation: string,
  revision: number | null,
  way: Way,
  authorOf: (attempt: RevocationAttempt) => AttemptAuthor,
) => Promise<ConfirmedState<RevocationRecordView>>;

function outboxOver<Way extends Sender>(
  { context: { persona, current }, lock, now }: OutboxNeeds,
  { records }: RequestAttempts,
  ask: Ask<Way>,
): RevocationOutbox<Way> {
  /** Makes one attempt at a time in all windows: the next one sees what became of it. */
  async function askInTurn(operation: string, revision: number | null, way: Way) {
    const { signer, random } = way;
    ensure(isHexKey(operation), 'Invalid standalone revocation operation.');
    ensure(signer.pubkey === persona, 'Sign in as the requesting member.');
    const authorOf = ({ createdAt, expiration }: RevocationAttempt): AttemptAuthor => {
      const isTimely = () => now() >= createdAt && now() < expiration;
      return {
        signer,
        random,
        current: () => current() && isTimely(),
        mustGoOn() {
          ensure(current(), 'The requesting account changed.');
          ensure(isTimely(), 'The request time changed.');
        },
      };
    };
    return lock(storageRequestLock(persona, operation), () => ask(operation, revision, way, authorOf));
  }

  return {
    records,
    send: (operation, way) => askInTurn(operation, null, way),
    async retry(operation, revision, way) {
      ensure(isPositiveInteger(revision), 'Check the current request before retrying.');
      return askInTurn(operation, revision, way);
    },
  };
}
