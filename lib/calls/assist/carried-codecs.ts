/** What one connection brings must go on in the other one as it is, and a picture shows whether it is whole. */
const CARRIED = ['video/vp8', 'video/rtx', 'audio/opus'];

export function takeCarriedCodecs(place: RTCRtpTransceiver): void {
  const codecs = RTCRtpReceiver.getCapabilities(place.receiver.track.kind)?.codecs ?? [];
  place.setCodecPreferences(codecs.filter(({ mimeType }) => CARRIED.includes(mimeType.toLowerCase())));
}
