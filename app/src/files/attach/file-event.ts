import { decode } from 'nostr-tools/nip19';
import type { AttachmentRef } from '../../../../lib/chat/attachments.ts';
import { isHexKey, readHexKey } from '../../../../lib/check.ts';
import { FILE_METADATA_KIND } from '../../../../lib/files/file-metadata-event.ts';
import { normaliseRecoveryKey } from '../../../../lib/files/recovery-key.ts';
import type { Clock } from '../../../../lib/flow/clock.ts';
import { inTime } from '../../../../lib/flow/until-aborted.ts';
import { type NostrEvent, readEvent, tagValue } from '../../../../lib/nostr/event.ts';
import { verifyEventUncached } from '../../../../lib/nostr/event-verifier.ts';
import type { Transport } from '../../../../lib/nostr/transport.ts';
import { parseJson } from '../../../../lib/parse-json.ts';

/** A file that lies on a server already is named by the event that announced it, and by its key. */

const PATIENCE_MS = 8000;
const UNKNOWN_EVENT = 'The room’s relays do not have that event. Paste the event JSON instead.';

export type FileEventNeeds = { readonly transport: Pick<Transport, 'subscribe'>; readonly clock: Clock };

/** `text` is the event itself, its id, or a code that holds the id. Every failure is a sentence for the person. */
export async function findExistingFile(
  { text, key }: { readonly text: string; readonly key: string },
  needs: FileEventNeeds,
  signal: AbortSignal,
): Promise<AttachmentRef> {
  const fileKey = normaliseRecoveryKey(key);
  const written = text.trim();
  const event = written.startsWith('{') ? readWritten(written) : await fetchEvent(idOf(written), needs, signal);
  return attachmentFromFileEvent(event, fileKey);
}

function readWritten(text: string): NostrEvent {
  const value = parseJson(text);
  if (value === undefined) throw new Error('That is not event JSON.');
  const event = readEvent(value);
  if (!event || !verifyEventUncached(event)) throw new Error('That event JSON does not verify.');
  return event;
}

function idOf(text: string): string {
  if (isHexKey(text.toLowerCase())) return text.toLowerCase();
  try {
    const code = decode(text.toLowerCase());
    if (code.type === 'note') return code.data;
    if (code.type === 'nevent') return code.data.id;
  } catch {
    // not a code either
  }
  throw new Error('Paste the file event id (64 hex characters) or the event JSON.');
}

function fetchEvent(id: string, { transport, clock }: FileEventNeeds, signal: AbortSignal): Promise<NostrEvent> {
  let unsubscribe = () => {};
  const find = () =>
    new Promise<NostrEvent>((resolve) => {
      unsubscribe = transport.subscribe([{ ids: [id] }], (event) => event.id === id && resolve(event));
    });
  return inTime(clock, PATIENCE_MS, UNKNOWN_EVENT, find, signal).finally(() => unsubscribe());
}

function attachmentFromFileEvent(event: NostrEvent, key: string): AttachmentRef {
  if (event.kind !== FILE_METADATA_KIND) throw new Error('That is not a file event (kind 1063).');
  const url = tagValue(event, 'url') ?? '';
  if (!/^https:/i.test(url) || !URL.canParse(url)) throw new Error('The file event has no https URL.');
  const sha256 = readHexKey(tagValue(event, 'x'));
  if (!sha256) throw new Error('The file event has no hash.');
  const size = Number(tagValue(event, 'size'));
  return { event: event.id, url, sha256, key, ...(Number.isSafeInteger(size) && size > 0 && { size }) };
}
