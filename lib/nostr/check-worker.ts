import type { NostrEvent } from './event.ts';
import { verifyEventUncached } from './event-verifier.ts';

/** A thread that checks lists of events. It answers each list with one that says which events are valid. */
addEventListener('message', ({ data }: MessageEvent<readonly NostrEvent[]>) => {
  postMessage(data.map(verifyEventUncached));
});
