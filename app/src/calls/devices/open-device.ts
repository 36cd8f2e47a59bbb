import type { LocalDevices } from '../local-tracks.ts';

/** Opens the microphone or camera that the system offers first. Rejects as the engine does. */
export const localDevices = ({ mediaDevices }: Navigator): LocalDevices => ({
  async open(kind) {
    const stream = await mediaDevices.getUserMedia(kind === 'mic' ? { audio: true } : { video: true });
    const [track] = stream.getTracks();
    if (!track) throw new Error(`The ${kind} gave nothing.`);
    return track;
  },
});
