import { concatBytes, fromHex, toHex, utf8 } from '../../crypto/bytes.ts';
import { hmacSha256, sha256 } from '../../crypto/hash.ts';
import { engineError } from './engine-error.ts';
import type { Group, SessionState, WaitingText } from './group.ts';
import { othersIn } from './leaf.ts';
import { encryptText } from './mls.ts';
import type { Destination, OutboxRecord } from './types.ts';
import { numberBytes } from './witness-messages.ts';

/**
 * The records that wait to be sent: this device's commit first, until its slot is decided, then Welcomes, then for each member their oldest
 * text, for each their second one, and so on. A round takes the first 64, and those for one full mailbox would stop all others for good.
 *
 * A text written while a change of members waits stays a text until that is decided: the member whom it removes could read the text, and a
 * newcomer could not. One that still waits when its epoch ends is encrypted again in the next, for members who lack it and are still in.
 */

const MOST_TEXTS = 512;
const MOST_TEXT_BYTES = 1024 * 1024;
/** A home server takes little more in one record. */
const LONGEST_TEXT_BYTES = 1_000_000;
/** More than a round takes. */
const MOST_OFFERED = 128;

export const mailboxOf = (places: Uint8Array, leafId: string): string => toHex(hmacSha256(places, fromHex(leafId)));
export const slotOf = (places: Uint8Array): string => toHex(hmacSha256(places, 'commit'));

export function queueText(group: Group, body: Uint8Array): Promise<Group> {
  if (body.length > LONGEST_TEXT_BYTES) throw engineError('TooLarge');
  const number = group.lastNumber + 1;
  const texts = [...group.texts, { number, body, envelope: null, to: null }];
  return sealTexts({ ...group, lastNumber: number, texts: newestOf(texts) });
}

function newestOf(texts: readonly WaitingText[]): readonly WaitingText[] {
  let bytes = 0;
  const first = texts.findLastIndex(({ body }) => {
    bytes += body.length;
    return bytes > MOST_TEXT_BYTES;
  });
  return texts.slice(first + 1).slice(-MOST_TEXTS);
}

const changesMembers = ({ pending }: Group): boolean =>
  pending?.change.type === 'Add' || pending?.change.type === 'Remove';

/** Encrypts what has to be, in the present epoch. */
export async function sealTexts(group: Group): Promise<Group> {
  if (changesMembers(group) || group.isBehind) return group;
  const others = new Set(othersIn(group.state));
  let { state } = group;
  const texts: WaitingText[] = [];
  for (const text of group.texts) {
    const to = (text.to ?? [...others]).filter((leafId) => others.has(leafId));
    if (to.length === 0) continue;
    if (text.envelope) {
      texts.push({ ...text, to });
      continue;
    }
    const sealed = await encryptText(state, concatBytes(numberBytes(BigInt(text.number)), text.body));
    state = sealed.state;
    texts.push({ ...text, to, envelope: sealed.envelope });
  }
  return { ...group, state, texts };
}

export function outboxOf({ group, homeBox }: Pick<SessionState, 'group' | 'homeBox'>): readonly OutboxRecord[] {
  if (!group || group.isBehind) return [];
  return [...changesIn(group, homeBox), ...(changesMembers(group) ? [] : textsIn(group, homeBox))];
}

/** Commits and Welcomes. */
export function changesIn({ pending, state, places, attempt, welcomes }: Group, homeBox: string): OutboxRecord[] {
  const slot = slotOf(places);
  const { epoch } = state.groupContext;
  const commit = pending && {
    recordId: recordId(slot, attempt),
    mailbox: slot,
    envelope: pending.envelope,
    destination: { type: 'CommitSlot', epoch, attempt, homeBox } as const,
  };
  return [
    ...(commit ? [commit] : []),
    ...welcomes.map(({ envelope, route }) => ({
      recordId: recordId(route.welcomeMailbox, 0),
      mailbox: route.welcomeMailbox,
      envelope,
      destination: { type: 'Welcome', packageId: route.packageId, homeBox: route.homeBox } as const,
    })),
  ];
}

function textsIn({ texts, places }: Group, homeBox: string): OutboxRecord[] {
  const queues = new Map<string, { readonly mailbox: string; readonly texts: WaitingText[] }>();
  for (const text of texts) {
    for (const leafId of text.to ?? []) {
      const queue = queues.get(leafId) ?? { mailbox: mailboxOf(places, leafId), texts: [] };
      queue.texts.push(text);
      queues.set(leafId, queue);
    }
  }
  const records: OutboxRecord[] = [];
  for (let turn = 0; turn < texts.length && records.length < MOST_OFFERED; turn++) {
    for (const [leafId, { mailbox, texts }] of queues) {
      const text = texts[turn];
      if (!text?.envelope) continue;
      const { number, envelope } = text;
      const destination = { type: 'Leaf', leafId, number, homeBox } as const;
      records.push({ recordId: recordId(mailbox, number), mailbox, envelope, destination });
    }
  }
  return records;
}

/** Without what the home server has by now. */
export function withoutDelivered({ group, homeBox }: { group: Group; homeBox: string }, ids: readonly string[]): Group {
  const records = outboxOf({ group, homeBox });
  let next = group;
  for (const id of new Set(ids)) {
    const record = records.find(({ recordId }) => recordId === id);
    if (!record) throw engineError('UnknownRecord');
    next = withoutRecord(next, record.destination);
  }
  return next;
}

function withoutRecord(group: Group, sent: Destination): Group {
  if (sent.type === 'CommitSlot') return group; // a home server may lose the record before its reader has it
  if (sent.type === 'Welcome') {
    return { ...group, welcomes: group.welcomes.filter(({ route }) => route.packageId !== sent.packageId) };
  }
  const texts = group.texts.map((text) =>
    text.number === sent.number ? { ...text, to: text.to?.filter((leafId) => leafId !== sent.leafId) ?? null } : text,
  );
  return { ...group, texts: texts.filter(({ to }) => to?.length !== 0) };
}

const recordId = (mailbox: string, number: number): string =>
  toHex(sha256(concatBytes(utf8(mailbox), numberBytes(BigInt(number)))));
