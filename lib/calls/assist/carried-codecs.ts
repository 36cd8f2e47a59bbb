/** Frames must continue unchanged on the other connection, and a picture's frame must show whether it is complete. */
const CARRIED = ['video/vp8', 'video/rtx', 'audio/opus'];

export function takeCarriedCodecs(place: RTCRtpTransceiver): void {
  const codecs = RTCRtpReceiver.getCapabilities(place.receiver.track.kind)?.codecs ?? [];
  place.setCodecPreferences(codecs.filter(({ mimeType }) => CARRIED.includes(mimeType.toLowerCase())));
}
