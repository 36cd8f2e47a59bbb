import { wipe } from '../../crypto/bytes.ts';
import { deriveMediaKey } from '../../room/room-keys.ts';
import type { FrameKey, FrameTransformOptions } from './frame-worker.ts';

/**
 * Seals media on the way through a forwarder, and opens those that come from there, with keys that the forwarder does not have.
 * The engine accepts this only at the moment in which a sender or receiver is created. Later it ignores the request without an
 * error, and sends unencrypted media. The device may change afterwards.
 */
export interface ForwardedFrameProtection {
  /** Sets the room's present key, and wipes it with the previous one. False when that failed. */
  rekey(epochKey: Uint8Array): boolean;
  /** `device` is the device whose media they are. When this returns false, nothing may be sent or received there. */
  protectSender(sender: RTCRtpSender, device: string): boolean;
  protectReceiver(receiver: RTCRtpReceiver, device: string): boolean;
  close(): void;
}

type Transformed = (RTCRtpSender | RTCRtpReceiver) & { transform?: unknown };
type Protected = { device: string; readonly control: MessagePort };

const keyOf = (epochKey: Uint8Array, device: string): FrameKey => ({ key: deriveMediaKey(epochKey, device), device });

export function createFrameProtection(openWorker: () => Worker): ForwardedFrameProtection {
  const worker = openWorker();
  const open = new Map<Transformed, Protected>();
  let epochKey: Uint8Array | null = null;

  function protect(media: Transformed, device: string, direction: FrameTransformOptions['direction']): boolean {
    if (!epochKey || !('transform' in media)) return false;
    const frameKey = keyOf(epochKey, device);
    const standing = open.get(media);
    if (standing) {
      standing.device = device;
      standing.control.postMessage(frameKey);
      return true;
    }
    const { port1: control, port2 } = new MessageChannel();
    const options: FrameTransformOptions = { ...frameKey, direction, control: port2 };
    media.transform = new RTCRtpScriptTransform(worker, options, [port2]);
    open.set(media, { device, control });
    return true;
  }

  return {
    rekey(next) {
      if (next.length !== 32) return false;
      wipe(epochKey);
      epochKey = next;
      for (const { device, control } of open.values()) control.postMessage(keyOf(next, device));
      return true;
    },
    protectSender: (sender, device) => protect(sender, device, 'encrypt'),
    protectReceiver: (receiver, device) => protect(receiver, device, 'decrypt'),
    close() {
      for (const { control } of open.values()) control.close();
      open.clear();
      worker.terminate();
      wipe(epochKey);
      epochKey = null;
    },
  };
}
