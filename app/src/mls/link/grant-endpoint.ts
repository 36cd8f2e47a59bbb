import { fromHex } from '../../../../lib/crypto/bytes.ts';
import { boxEventsUrl } from '../../../../lib/device-link/card.ts';
import type { Box } from '../../../../lib/device-link/ports.ts';
import { nowSeconds } from '../../../../lib/flow/clock.ts';
import { isPermissionOpen, type KeeperInboxPermission } from '../../../../lib/mls/formats/inbox-permission.ts';
import { ensure } from '../../../../lib/mls/revocation/ensure.ts';
import { isSavedGrant, type SavedQmlsGrant } from '../../../../lib/mls/revocation/grant-record.ts';
import {
  depositToKeeperInbox,
  type InboxLine,
  type InboxPage,
  publishKeeperPermission,
  publishMemberGrant,
  readKeeperInboxPage,
} from '../../../../lib/mls/revocation/inbox-line.ts';
import { inboxSigner } from '../../../../lib/mls/revocation/inbox-signer.ts';
import { readRequestWrap } from '../../../../lib/mls/revocation/request-wrap.ts';
import type { VaultContext } from '../../../../lib/mls/vault/record-access.ts';
import type { InboxPrompt, InboxSigning } from '../../../../lib/mls/vault/sign-inbox-auth.ts';
import type { EventSigner, NostrEvent } from '../../../../lib/nostr/event.ts';
import { createEndpoint, type EndpointKind, type EndpointNeeds, type RoomLink } from './endpoint.ts';
import type { Operation } from './foreground.ts';
import { GRANT_LINK_OWNER, grantLinkStore } from './link-store.ts';

/** The way to home servers for grants, and for requests about lost devices. A window has one. */
export interface GrantEndpoint {
  /** `signer` is the account's. `mayConnect` is asked before anything goes out, and before an answer is handed on. */
  open(operation: Operation, signer: EventSigner, mayConnect: () => boolean): GrantLink;
}

/** Each call connects with the saved pairings, and fails when the home server is none of them. It goes on as long as `current` holds. */
export interface GrantLink extends RoomLink {
  /** Reads the keeper's own inbox. Times are whole seconds. */
  keeperInboxPage(
    box: Box,
    from: { readonly since: number; readonly until: number },
    current: Current,
  ): Promise<InboxPage>;
  /** Leaves a request in another keeper's inbox, as the device that has their permission. */
  depositKeeperInbox(box: Box, wrap: NostrEvent, depositor: Depositor, current: Current): Promise<void>;
  /** Gives a device the keeper's permission to leave requests, or takes it back. */
  publishKeeperInboxPermission(box: Box, permission: KeeperInboxPermission, current: Current): Promise<void>;
  /** Publishes one of the two events of a grant. The ledger must have it before: what is not kept there can't be taken back. */
  publishGrant(grant: SavedQmlsGrant, event: 'active' | 'revocation', current: Current): Promise<void>;
}

type Current = () => boolean;

type Depositor = {
  readonly signing: InboxSigning;
  readonly context: VaultContext;
  readonly permission: KeeperInboxPermission;
  ask(prompt: InboxPrompt): Promise<'approve' | 'deny'>;
};

const UNAVAILABLE = 'The dedicated grant endpoint is unavailable in this foreground account.';

/** Clocks differ by as much. */
const AHEAD_SECONDS = 600;
/** A request runs for a week, and its wrap is dated back by up to two days. */
const OLDEST_SECONDS = 9 * 24 * 60 * 60 + AHEAD_SECONDS;

const GRANTS: EndpointKind = {
  owner: GRANT_LINK_OWNER,
  storeOf: (_account, lock) => grantLinkStore(lock),
  unavailable: UNAVAILABLE,
  stuck: 'Grant endpoint shutdown failed; close this page before reopening it.',
  closed: 'Grant connection closed.',
  otherWindow: null,
};

export function createGrantEndpoint(needs: EndpointNeeds): GrantEndpoint {
  const endpoint = createEndpoint(GRANTS, needs);
  const { clock } = needs;
  return {
    open(operation, account, mayConnect) {
      const link = endpoint.open(operation, account.pubkey, mayConnect);

      /** Connects to a paired home server for one thing. `node` is the key of the one that is meant. */
      async function at<T>(
        { box, node, current }: { readonly box: Box; readonly node?: string; readonly current: Current },
        signer: EventSigner,
        work: (line: InboxLine) => Promise<T>,
      ): Promise<T> {
        const isCurrent = () => operation.current() && mayConnect() && current();
        const isMeant = node === undefined || box.eventUrl === boxEventsUrl(fromHex(node));
        const boxes = isMeant && isCurrent() ? await link.resume() : [];
        const isPaired = boxes.some(({ routeId, eventUrl }) => routeId === box.routeId && eventUrl === box.eventUrl);
        ensure(isPaired && isCurrent(), UNAVAILABLE);
        const result = await work({ link, box, signer, clock, current: isCurrent });
        ensure(isCurrent(), UNAVAILABLE);
        return result;
      }

      return {
        ...link,

        keeperInboxPage: (box, { since, until }, current) =>
          at({ box, current }, account, (line) => readKeeperInboxPage(line, since, until)),

        async depositKeeperInbox(box, wrap, { signing, context, permission, ask }, current) {
          const { keeper, node } = permission;
          const now = () => nowSeconds(clock);
          ensure(readRequestWrap(wrap, keeper, now() - OLDEST_SECONDS, now() + AHEAD_SECONDS), UNAVAILABLE);
          const isOpen = () => context.current() && isPermissionOpen(permission, now()) && current();
          const device = inboxSigner(signing, context, permission, ask);
          await at({ box, node, current: isOpen }, device, (line) => depositToKeeperInbox(line, wrap));
        },

        async publishKeeperInboxPermission(box, permission, current) {
          const { keeper, node } = permission;
          ensure(keeper === account.pubkey, UNAVAILABLE);
          await at({ box, node, current }, account, (line) => publishKeeperPermission(line, permission));
        },

        async publishGrant(grant, event, current) {
          ensure(isSavedGrant(grant) && grant.issuer === account.pubkey, UNAVAILABLE);
          await at({ box: grant.box, current }, account, (line) => publishMemberGrant(line, grant[event]));
        },
      };
    },
  };
}
