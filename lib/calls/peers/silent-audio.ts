/**
 * When both sides have offered at once, the engine may continue without sending any sound. This puts such a track in again.
 * `woken` has the senders for which that was tried.
 */
export async function wakeSilentAudio(connection: RTCPeerConnection, woken: WeakSet<RTCRtpSender>): Promise<void> {
  for (const sender of connection.getSenders()) {
    const { track } = sender;
    if (track?.kind !== 'audio' || !track.enabled || track.readyState !== 'live' || woken.has(sender)) continue;
    const stats = [...(await sender.getStats()).values()];
    const hasSent = stats.some(
      ({ type, totalSamplesDuration, packetsSent }) =>
        (type === 'media-source' && totalSamplesDuration !== 0) || (type === 'outbound-rtp' && packetsSent !== 0),
    );
    if (hasSent || sender.track !== track) continue;
    woken.add(sender);
    await sender.replaceTrack(null);
    await sender.replaceTrack(track);
  }
}
