import { readFrameIv, SHORTEST_FRAME } from '../forwarding/media-frame.ts';

/** An encoded frame of the engine's. Only pictures have a type: a `key` one can be seen without those before it. */
export type CarriedFrame = { data: ArrayBuffer; readonly type?: string };

export type FrameQueueNeeds<Frame> = {
  readonly isPicture: boolean;
  /** By a clock that never goes back. */
  nowMs(): number;
  /** Has this device's own encoder make another frame. */
  makeCarrier(): void;
  /** Asks the sender for a picture that can be seen without those before it. */
  askWhole(): void;
  /** The first one goes on with what has arrived, and the second one ends here with what the first one had. */
  pass(carrier: Frame, arrived: Frame): void;
};

/**
 * Takes sealed frames from one connection to another. The engine sends nothing but what it has encoded itself, so each frame that
 * arrives travels in one of this device's own, and leaves its place to what was in there: then the engine can open that, and does
 * not take the connection for a broken one.
 */
export type FrameQueue<Frame> = {
  arrive(frame: Frame): void;
  carry(carrier: Frame): void;
};

/** What waits longer comes too late to be of use. */
const MOST_WAITING = 15;
/** A single request gets lost. */
const ASK_AGAIN_MS = 500;

export function createFrameQueue<Frame extends CarriedFrame>(needs: FrameQueueNeeds<Frame>): FrameQueue<Frame> {
  const { isPicture, nowMs, makeCarrier } = needs;
  let arrived: readonly Frame[] = [];
  /** Made for frames that have gone on in others. One that was left out would stop the picture for good. */
  let carriers: readonly Frame[] = [];
  let hasCarrier = false;
  let next = 0;
  let isWaitingForWhole = isPicture;
  let askedAt = Number.NEGATIVE_INFINITY;

  function ask(): void {
    if (nowMs() < askedAt + ASK_AGAIN_MS) return;
    askedAt = nowMs();
    needs.askWhole();
  }

  /** Whether it can be seen or heard with what has gone on before. */
  function fits({ data, type }: Frame): boolean {
    if (data.byteLength < SHORTEST_FRAME) return false; // it was not sealed
    if (!isPicture) return true;
    const { counter } = readFrameIv(new Uint8Array(data));
    // whoever has another key counts anew
    const isGap = counter !== next && counter !== 0;
    next = counter + 1;
    if (type === 'key') isWaitingForWhole = false;
    else if (isGap) isWaitingForWhole = true;
    if (isWaitingForWhole) ask();
    return !isWaitingForWhole;
  }

  function passOn(): void {
    const [carrier, ...more] = carriers;
    const [frame, ...later] = arrived;
    if (!carrier || !frame) return;
    carriers = more;
    arrived = later;
    // whoever sees it has lost the picture, and asks for a whole one
    if (carrier.type === 'key' && frame.type !== 'key') ask();
    const own = carrier.data;
    carrier.data = frame.data;
    frame.data = own;
    needs.pass(carrier, frame);
  }

  return {
    arrive(frame) {
      // the far side is not there yet
      if (!hasCarrier) return makeCarrier();
      if (!fits(frame)) return;
      arrived = [...arrived, frame];
      if (arrived.length > MOST_WAITING) {
        // sound goes on without what is late, and a picture begins anew
        arrived = isPicture ? [] : arrived.slice(1);
        isWaitingForWhole = isPicture;
      }
      if (carriers.length > 0) passOn();
      else makeCarrier();
    },
    carry(carrier) {
      hasCarrier = true;
      carriers = [...carriers, carrier].slice(-MOST_WAITING);
      passOn();
      // the encoder leaves some out, mostly when it begins
      if (arrived.length > 0) makeCarrier();
    },
  };
}
