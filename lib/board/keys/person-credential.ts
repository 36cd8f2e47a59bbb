import type { NostrEvent } from '../../nostr/event.ts';
import { verifyDeviceCredential } from '../../session/kit.ts';

const TAG_NAMES = 'd,device,expiration,scope';

/** Checks the credential by which a person vouches for a device. Unlike rooms, boards take these in one form only. */
export function verifyPersonCredential(
  credential: NostrEvent,
  expected: { readonly identity: string; readonly now: number },
): ReturnType<typeof verifyDeviceCredential> {
  const { tags } = credential;
  const isInOrder = tags.map(([name]) => name).join() === TAG_NAMES && tags.every((tag) => tag.length === 2);
  if (!isInOrder || tags[3]?.[1] !== 'person') {
    return { ok: false, reason: 'tags not exactly d, device, expiration, scope in order' };
  }
  return verifyDeviceCredential(credential, expected);
}
