import { fromUtf8, utf8 } from '../../crypto/bytes.ts';
import { type NostrEvent, readEvent } from '../../nostr/event.ts';
import { verifyEventUncached } from '../../nostr/event-verifier.ts';
import { parseJson } from '../../parse-json.ts';
import type { RoomInvitation } from '../../room/invitations/invitation.ts';
import { decodeInvitationRetirementNotice, isRekeyCandidate, KINDS, peekRekeyEvent } from '../../session/kit.ts';
import { BOARD_RECORD_KIND, BOARD_SNAPSHOT_KIND, BOARD_UPDATE_KIND } from '../encoding/kinds.ts';
import type { BoardRelays, Publication } from '../ports.ts';
import { checkRetainedStashManifest } from './stash-manifest.ts';

/** What became of one event at one relay. */
export type Published = Publication & { readonly relay: string; readonly eventId: string };

/** Where an event goes. */
export type Destination = {
  readonly relays: Pick<BoardRelays, 'publish'>;
  readonly relay: string;
  readonly signal?: AbortSignal | undefined;
};

/** The largest event that relays take. */
const MOST_EVENT_BYTES = 65_536;
/** Leaves room for the rest of the frame in a megabyte. */
const MOST_MANIFEST_BYTES = 1_047_552;

const BOARD_KINDS = new Set([BOARD_UPDATE_KIND, BOARD_SNAPSHOT_KIND, BOARD_RECORD_KIND]);

/** For an event as this device keeps it until it has arrived. */
export async function publishBoardEvent(to: Destination & { readonly bytes: Uint8Array }): Promise<Published> {
  const { bytes } = to;
  if (!ArrayBuffer.isView(bytes) || bytes.byteLength > MOST_EVENT_BYTES) throw new Error('Invalid publication size');
  const event = readEvent(parseJson(readText(bytes)));
  if (!event || !BOARD_KINDS.has(event.kind) || !verifyEventUncached(event)) {
    throw new Error('Invalid signed board event');
  }
  return publish(to, event);
}

/** For the welcome to which a board's link leads. */
export async function publishWelcome(to: Destination & { readonly event: NostrEvent }): Promise<Published> {
  const event = readEvent(to.event);
  if (event?.kind !== KINDS.GROUP_INVITATION || !verifyEventUncached(event)) throw new Error('Invalid welcome event');
  checkSize(event, 'Welcome exceeds its wire bound');
  return publish(to, event);
}

export async function publishRetirement(
  to: Destination & { readonly event: NostrEvent; readonly previous: RoomInvitation },
): Promise<Published> {
  const event = readEvent(to.event);
  if (!event || !decodeInvitationRetirementNotice(event, to.previous)) {
    throw new Error('Invalid invitation retirement event');
  }
  checkSize(event, 'Retirement exceeds its wire bound');
  return publish(to, event);
}

export async function publishRekeyEvent(
  to: Destination & { readonly event: NostrEvent; readonly authority: string; readonly roomId: string },
): Promise<Published> {
  const event = readEvent(to.event);
  if (!event || !isRekeyCandidate(event, to) || peekRekeyEvent(event, to) === null) {
    throw new Error('Invalid keeper rekey event');
  }
  checkSize(event, 'Keeper rekey exceeds its wire bound');
  return publish(to, event);
}

export async function publishStashManifest(
  to: Destination & { readonly event: NostrEvent; readonly person: string },
): Promise<Published> {
  const event = checkRetainedStashManifest(to.event, to.person);
  checkSize(event, 'Recovery publication exceeds its wire bound', MOST_MANIFEST_BYTES);
  return publish(to, event);
}

async function publish({ relays, relay, signal }: Destination, event: NostrEvent): Promise<Published> {
  signal?.throwIfAborted();
  return { ...(await relays.publish(relay, event, signal)), relay, eventId: event.id };
}

function checkSize(event: NostrEvent, problem: string, most = MOST_EVENT_BYTES): void {
  if (utf8(JSON.stringify(event)).length > most) throw new Error(problem);
}

function readText(bytes: Uint8Array): string {
  try {
    return fromUtf8(bytes);
  } catch {
    return '';
  }
}
