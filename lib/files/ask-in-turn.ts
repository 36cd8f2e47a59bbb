/*
 * Gives a worker a promise for each order without numbering the messages. The asking side queues a
 * promise per order and settles the oldest with each message that comes back; the answering side
 * runs the orders through turns and posts one message for each, an answer or an error. The pairing
 * holds only while both sides keep to one answer per order, in order.
 */
import { createTurns } from '../flow/turns.ts';

type Failure = { readonly error: string };

/** Sends orders to a thread that answers each of them once, in their order. */
export function askInTurn<Order, Answer extends object>(
  worker: Worker,
): (order: Order, transfer?: Transferable[]) => Promise<Answer> {
  // Oldest first. Its order must equal the order of the posted messages.
  const waiting: PromiseWithResolvers<Answer>[] = [];
  const fail = () => new Error('The encrypted file could not be written on this device.');
  let broken = false;
  worker.onmessage = ({ data }: MessageEvent<Failure | Answer>) => {
    const asked = waiting.shift();
    // The key alone marks a failure, so an answer type must not have a field named error. The
    // cause goes to the console, and the caller gets the general sentence.
    if ('error' in data) {
      console.warn('Files: an encrypted file could not be written:', data.error);
      asked?.reject(fail());
    } else asked?.resolve(data);
  };
  // the script did not load
  worker.onerror = () => {
    // This is final: later orders are rejected at once instead of waiting for an answer that will
    // not come. Taking all entries out of the queue keeps them from being settled again.
    broken = true;
    for (const asked of waiting.splice(0)) asked.reject(fail());
  };
  // Buffers listed for transfer move to the thread, so the caller can no longer use them
  // afterwards.
  return (order, transfer = []) => {
    if (broken) return Promise.reject(fail());
    const asked = Promise.withResolvers<Answer>();
    waiting.push(asked);
    worker.postMessage(order, transfer);
    return asked.promise;
  };
}

/** For that thread. */
export function answerInTurn<Order, Answer extends object>(follow: (order: Order) => Promise<Answer>): void {
  const inTurn = createTurns();
  addEventListener('message', ({ data }: MessageEvent<Order>) => {
    // A rejection is turned into a message as well. Without it, the asking side would give the
    // next answer to the wrong order.
    inTurn(() => follow(data)).then(
      (answer) => postMessage(answer),
      (error: unknown) => postMessage({ error: String(error) } satisfies Failure),
    );
  });
}
