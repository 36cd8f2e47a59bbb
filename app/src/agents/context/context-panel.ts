import type { ContextGrant, ContextRole } from '../../../../lib/agent-context/policy.ts';
import type { ContextView } from '../../../../lib/agent-context/retrieve.ts';
import { nowSeconds, type Seconds } from '../../../../lib/flow/clock.ts';
import { messageOf } from '../../../../lib/message-of.ts';
import { parseJson } from '../../../../lib/parse-json.ts';
import { readAgentOwner } from '../../../../lib/room/wire/agent-owner.ts';
import type { Participant } from '../../../../lib/session/people-view.ts';
import { captureAccountSigner } from '../../account/account-signer.ts';
import { labelsToDecide, type PersonLabel } from '../../conversation/log/person-label.ts';
import type { UploadServer } from '../../files/page-files.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { type KeptContext, openKeptContext } from './kept-context.ts';

/** What the panel shows, and what the person can do there. */
export type ContextPanel = {
  readonly roomId: string;
  readonly me: string;
  /** The server to which the person sends files of this room. Null where they send none. */
  readonly server: UploadServer | null;
  readonly collections: KeptContext['collections'];
  readonly backup: KeptContext['backup'];
  /** The texts of the person, and those of this room. */
  listed(): readonly ContextView[];
  /** The people who can be given access. */
  people(): readonly Participant[];
  nameOf: PersonLabel;
  now(): Seconds;
  readonly isBusy: boolean;
  readonly status: string;
  /** Runs one thing at a time, and says how it went. Tells whether it went well. */
  run(work: () => Promise<unknown>, done: string, changes?: boolean): Promise<boolean>;
};

export const NO_SIGNER =
  'Context needs a signing identity with NIP-44 encryption. Connect a compatible signer on this device.';

export const NOT_AGREED = 'Nothing is sent or fetched until you have said where files may go.';

/** Throws the sentence to show when the person's signer can't serve. */
export async function openContextPanel(
  room: OpenRoom,
  server: UploadServer | null,
  { isWanted, redraw }: { isWanted(): boolean; redraw(): void },
): Promise<ContextPanel> {
  const { page, person, session } = room;
  const { clock, window, largeRecords, lock } = page;
  const { current } = person.account;
  const signer =
    current &&
    captureAccountSigner(current, {
      current: () => person.account.current,
      nowMs: clock.nowMs,
      openSocket: (url) => new WebSocket(url),
      encrypts: true,
      allowPastedKey: true,
    });
  if (!signer) throw new Error(NO_SIGNER);
  const { pubkey } = signer;
  const { collections, change, backup } = await openKeptContext({
    identity: {
      pubkey,
      signEvent: (event) => signer.signEvent(event, isWanted),
      encrypt: (peer, text) => signer.encrypt(peer, text, isWanted),
      decrypt: (peer, payload) => signer.decrypt(peer, payload, isWanted),
    },
    servers: server ? [server.origin] : [],
    fetch: (...request) => window.fetch(...request),
    clock,
    // apart from what goes with a persona: a person who adds the persona again finds them
    records: largeRecords.of('context', pubkey),
    lock,
  });
  let isBusy = false;
  let status = 'Cached context on this device. Opening this panel does not fetch or share anything.';

  return {
    roomId: session.roomId,
    me: pubkey,
    server,
    collections,
    backup,
    listed: () =>
      collections.list().filter(({ scope, room: place }) => scope === 'personal' || place === session.roomId),
    people: () => session.participants().filter(({ participant }) => participant !== pubkey),
    nameOf: (participant) => (participant === pubkey ? 'You' : labelsToDecide(session)(participant)),
    now: () => nowSeconds(clock),
    get isBusy() {
      return isBusy;
    },
    get status() {
      return status;
    },
    async run(work, done, changes = true) {
      if (isBusy) return false;
      [isBusy, status] = [true, 'Working…'];
      redraw();
      let isDone = false;
      try {
        await (changes ? change(work) : work());
        [isDone, status] = [true, done];
      } catch (error) {
        status = messageOf(error);
      }
      isBusy = false;
      redraw();
      return isDone;
    },
  };
}

export type GrantForm = {
  readonly recipient: string;
  readonly role: ContextRole;
  readonly days: number;
  /** What the person has pasted for an agent that is not here. */
  readonly proof: string;
};

/** Takes the place of what the same recipient may do now. */
export function grantFor(
  { recipient: subject, role, days, proof }: GrantForm,
  { scope }: Pick<ContextView, 'scope'>,
  people: readonly Participant[],
  now: Seconds,
): ContextGrant {
  const member = people.find(({ participant }) => participant === subject);
  const pasted = proof ? parseJson(proof) : undefined;
  if (proof && pasted === undefined) throw new Error('Invalid ownership proof JSON.');
  const agent = proof ? readAgentOwner(pasted) : member?.ownerProof;
  if (!agent && (proof || member?.agent || scope === 'personal')) {
    throw new Error('This agent needs a current ownership proof from its principal.');
  }
  return { subject, role, expiresAt: now + days * 24 * 60 * 60, ...(agent && { agent }) };
}
