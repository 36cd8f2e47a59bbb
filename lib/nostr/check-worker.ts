import type { NostrEvent } from './event.ts';
import { verifyEventUncached } from './event-verifier.ts';

/** A thread that checks lists of events, and answers each with a list of what is right. */
addEventListener('message', ({ data }: MessageEvent<readonly NostrEvent[]>) => {
  postMessage(data.map(verifyEventUncached));
});
