import { readFrameIv, SHORTEST_FRAME } from '../forwarding/media-frame.ts';

/** An encoded frame of the engine. Only frames of pictures have a type: a `key` frame can be shown without earlier ones. */
export type CarriedFrame = { data: ArrayBuffer; readonly type?: string };

export type FrameQueueNeeds<Frame> = {
  readonly isPicture: boolean;
  /** Reads a clock that never goes back. */
  nowMs(): number;
  /** Makes this device's own encoder produce another frame. */
  makeCarrier(): void;
  /** Asks the sender for a picture that can be shown without earlier frames. */
  askWhole(): void;
  /** Sends the carrier with the contents of the arrived frame, which gets the carrier's own contents in exchange and ends here. */
  pass(carrier: Frame, arrived: Frame): void;
};

/**
 * Moves sealed frames from one connection to another. The engine sends only frames that it has encoded itself. So each arriving
 * frame travels inside one of this device's own, and gets that one's contents in exchange: the engine can open those, and does
 * not treat the connection as broken.
 */
export type FrameQueue<Frame> = {
  arrive(frame: Frame): void;
  carry(carrier: Frame): void;
};

/** Frames beyond this number would arrive too late to be useful. */
const MOST_WAITING = 15;
/** A single request may get lost. */
const ASK_AGAIN_MS = 500;

export function createFrameQueue<Frame extends CarriedFrame>(needs: FrameQueueNeeds<Frame>): FrameQueue<Frame> {
  const { isPicture, nowMs, makeCarrier } = needs;
  let arrived: readonly Frame[] = [];
  /** Frames whose contents have been exchanged already. If one of them were left out, the picture would stop permanently. */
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

  /** Whether the frame can be played after those that were forwarded before. */
  function fits({ data, type }: Frame): boolean {
    if (data.byteLength < SHORTEST_FRAME) return false; // the frame was not sealed
    if (!isPicture) return true;
    const { counter } = readFrameIv(new Uint8Array(data));
    // a sender with another key starts to count anew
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
    // a viewer loses the picture at this point, and asks for a complete one
    if (carrier.type === 'key' && frame.type !== 'key') ask();
    const own = carrier.data;
    carrier.data = frame.data;
    frame.data = own;
    needs.pass(carrier, frame);
  }

  return {
    arrive(frame) {
      // the far side is not connected yet
      if (!hasCarrier) return makeCarrier();
      if (!fits(frame)) return;
      arrived = [...arrived, frame];
      if (arrived.length > MOST_WAITING) {
        // sound continues without late frames, and a picture starts anew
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
      // the encoder leaves some frames out, mostly at the beginning
      if (arrived.length > 0) makeCarrier();
    },
  };
}
