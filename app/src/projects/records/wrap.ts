import { wipe } from '../../../../lib/crypto/bytes.ts';
import { conversationKey, encryptNip44 } from '../../../../lib/crypto/nip44.ts';
import { newSecretKey } from '../../../../lib/crypto/nostr-keys.ts';
import type { Seconds } from '../../../../lib/flow/clock.ts';
import { GIFT_WRAP_KIND, LOGO_LABEL, PROJECT_LABEL } from '../../../../lib/gift-wrap/layers.ts';
import { isNip44Payload } from '../../../../lib/gift-wrap/strict-event.ts';
import { isSameTags, type NostrEvent, readEvent, signEvent } from '../../../../lib/nostr/event.ts';
import { parseJson } from '../../../../lib/parse-json.ts';
import { type ProjectLogoUpdate, readProjectLogo } from './logo.ts';
import { isAddressedTo, type ProjectUpdate, readProjectUpdate } from './update.ts';

/** What relays see of projects: that somebody with a key of a single use has something for this reader. */
const WRAPS = {
  [PROJECT_LABEL]: { longest: 100_000, tooLong: 'The encrypted project exceeds the transport limit' },
  [LOGO_LABEL]: { longest: 50_000, tooLong: 'The project logo exceeds the transport limit' },
} as const;

export type ProjectLabel = keyof typeof WRAPS;
export const PROJECT_LABELS = Object.keys(WRAPS) as readonly ProjectLabel[];

/** So that relays don't see what was sent together. */
const MOST_SECONDS_BACK = 172_800;

const tagsFor = (reader: string, label: ProjectLabel) => [
  ['p', reader],
  ['l', label],
];

/** Whether it is worth a question to the signer. A connection brought it, which has checked the signature. */
export const isProjectWrap = ({ kind, tags, content }: NostrEvent, reader: string): boolean =>
  kind === GIFT_WRAP_KIND &&
  PROJECT_LABELS.some((label) => isSameTags(tags, tagsFor(reader, label)) && content.length <= WRAPS[label].longest) &&
  isNip44Payload(content);

/** Throws the sentence for the person. */
export function wrapForProject(
  event: NostrEvent,
  reader: string,
  label: ProjectLabel,
  { now, random }: { readonly now: Seconds; readonly random: () => number },
): NostrEvent {
  const { longest, tooLong } = WRAPS[label];
  const onceKey = newSecretKey();
  const shared = conversationKey(onceKey, reader);
  try {
    const content = encryptNip44(JSON.stringify(event), shared);
    if (content.length > longest) throw new Error(tooLong);
    const created_at = Math.max(0, now - Math.floor(random() * MOST_SECONDS_BACK));
    return signEvent({ kind: GIFT_WRAP_KIND, created_at, tags: tagsFor(reader, label), content }, onceKey);
  } finally {
    wipe(onceKey);
    wipe(shared);
  }
}

export type Unwrapped =
  | { readonly kind: 'update'; readonly event: NostrEvent; readonly update: ProjectUpdate }
  | { readonly kind: 'logo'; readonly event: NostrEvent; readonly logo: ProjectLogoUpdate }
  /** Forged, damaged or for somebody else: it will never be anything else. */
  | { readonly kind: 'nothing' };

/** What the signer has opened. */
export function readUnwrapped(text: string, reader: string): Unwrapped {
  const event = readEvent(parseJson(text));
  const update = event && readProjectUpdate(event);
  if (update && isAddressedTo(update, event.pubkey, reader)) return { kind: 'update', event, update };
  const logo = event && readProjectLogo(event);
  return logo ? { kind: 'logo', event, logo } : { kind: 'nothing' };
}
