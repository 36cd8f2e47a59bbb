import type { NostrEvent } from '../../../../lib/nostr/event.ts';

/** Opens what the person has sealed to themselves, by their signer, a few at a time, and leaves a signer alone that refuses. */
export interface EventOpener {
  /** Opens an event. The same one is opened once, and one that failed only after `forgetFailures`. */
  open(event: NostrEvent): void;
  readonly isBusy: boolean;
  readonly hasFailures: boolean;
  forgetFailures(): void;
}

export type EventOpenerNeeds = {
  decrypt(content: string): Promise<string>;
  onOpened(event: NostrEvent, text: string): void;
  /** Called with the last error when the signer has failed so often that it is not asked any more. */
  onRefused(error: unknown): void;
  /** Called when no event is being opened any more. */
  onIdle(): void;
};

const AT_A_TIME = 3;
const MOST_FAILURES_IN_A_ROW = 3;

export function createEventOpener(needs: EventOpenerNeeds): EventOpener {
  const asked = new Set<string>();
  const failed = new Set<string>();
  let waiting: NostrEvent[] = [];
  let running = 0;
  let failuresInARow = 0;

  function goOn(): void {
    while (running < AT_A_TIME && failuresInARow < MOST_FAILURES_IN_A_ROW) {
      const event = waiting.shift();
      if (!event) break;
      running += 1;
      openOne(event)
        .catch((error) => console.warn('What the account has kept could not be taken over:', error))
        .finally(() => {
          running -= 1;
          goOn();
          if (running === 0) needs.onIdle();
        });
    }
  }

  async function openOne(event: NostrEvent): Promise<void> {
    let text: string;
    try {
      text = await needs.decrypt(event.content);
    } catch (error) {
      console.warn('What the account has kept could not be opened:', error);
      failed.add(event.id);
      failuresInARow += 1;
      if (failuresInARow === MOST_FAILURES_IN_A_ROW) giveUp(error);
      return;
    }
    failuresInARow = 0;
    needs.onOpened(event, text);
  }

  function giveUp(error: unknown): void {
    for (const { id } of waiting) failed.add(id);
    waiting = [];
    needs.onRefused(error);
  }

  return {
    open(event) {
      if (asked.has(event.id)) return;
      asked.add(event.id);
      if (failuresInARow >= MOST_FAILURES_IN_A_ROW) failed.add(event.id);
      else waiting.push(event);
      goOn();
    },
    get isBusy() {
      return running > 0;
    },
    get hasFailures() {
      return failed.size > 0;
    },
    forgetFailures() {
      for (const id of failed) asked.delete(id);
      failed.clear();
      failuresInARow = 0;
    },
  };
}
