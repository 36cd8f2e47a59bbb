import { wipe } from '../../crypto/bytes.ts';
import { deriveMediaKey } from '../../room/room-keys.ts';
import type { FrameKey, FrameTransformOptions } from './frame-worker.ts';

/**
 * Seals what goes through somebody who forwards a call, and opens what comes from there, by keys that they do not have. The engine
 * takes that only in the moment in which a sender or receiver comes into being: later it says nothing, and sends in clear. The device
 * may change afterwards.
 */
export interface ForwardedFrameProtection {
  /** The room's present key, which is wiped with the one before. False when it could not be taken. */
  rekey(epochKey: Uint8Array): boolean;
  /** `device` is whose media it is. False when it stays as it is: then nothing may be sent there or taken from there. */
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
