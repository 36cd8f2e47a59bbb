import type { KeptProjects, ProjectCopy } from './kept-projects.ts';

type DeliveryNeeds = {
  readonly account: string;
  readonly kept: KeptProjects;
  /** Whether a relay has told what other devices have changed: it may be that a copy must not leave. */
  isInTouch(): boolean;
  /** Brings it to where its recipient reads. Gives whether it is there. `isWanted`: it may still leave. */
  publish(copy: ProjectCopy, isWanted: () => boolean): Promise<boolean>;
  /** From now on a relay may have it. */
  leaves(copy: ProjectCopy): void;
  sent(copy: ProjectCopy): void;
  /** Something went out, or was tried. */
  onChange(): void;
};

const AT_ONCE = 4;

/** Brings to people what was signed for them. What does not leave waits for the next change, or for somebody who asks. */
export function createProjectDelivery(needs: DeliveryNeeds) {
  const { account, kept, isInTouch, publish, leaves, sent, onChange } = needs;
  let isAsked = false;
  let isRunning = false;
  let isClosed = false;

  const waiting = () => [...kept.copies.values()].filter(({ isSent }) => !isSent);

  /**
   * The account's own copy shows whether relays still have the others. Copies that left before it go out with it once more: relays
   * may have lost them since.
   */
  function sendWithOwn(): void {
    const unsent = new Set(waiting().flatMap(({ recipient, of }) => (recipient === account ? of : [])));
    for (const copy of [...kept.copies.values()]) {
      if (copy.isSent && unsent.has(copy.of)) kept.putCopy({ ...copy, isSent: false });
    }
  }

  async function bring(copy: ProjectCopy): Promise<void> {
    const isWanted = () => !isClosed && kept.copies.has(copy.wrap.id);
    if (!isWanted()) return;
    leaves(copy);
    const isThere = await publish(copy, isWanted).catch((error) => {
      console.warn('Something of a project did not leave:', error);
      return false;
    });
    if (isThere && isWanted()) sent(copy);
  }

  async function run(): Promise<void> {
    if (isRunning) return;
    isRunning = true;
    while (isAsked && !isClosed && isInTouch()) {
      isAsked = false;
      sendWithOwn();
      const copies = waiting();
      for (let at = 0; at < copies.length && isInTouch(); at += AT_ONCE) {
        await Promise.all(copies.slice(at, at + AT_ONCE).map(bring));
      }
      onChange();
    }
    isRunning = false;
  }

  return {
    get pending() {
      return waiting().length;
    },
    /** At once, or as soon as a relay is there. */
    send(): void {
      isAsked = true;
      void run();
    },
    /** A relay may be there now. */
    goOn: () => void run(),
    close() {
      isClosed = true;
    },
  };
}
