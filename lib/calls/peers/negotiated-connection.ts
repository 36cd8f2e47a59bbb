import { growingWait } from '../../flow/growing-wait.ts';
import { createTurns } from '../../flow/turns.ts';
import { parseJson } from '../../parse-json.ts';
import { applySenderEncoding, type CameraRung } from '../media/camera-rung.ts';
import { sanitiseCandidate, sanitiseSdpCandidates } from '../media/candidate-privacy.ts';
import { avoidCollisions, firstOffersCollide } from '../media/header-extensions.ts';
import { applyScreenEncoding } from '../media/screen-encoding.ts';
import {
  type DescribedSession,
  isNewSession,
  sameDescription,
  sdpSession,
  sentTrackId,
  withoutStrayFeedback,
} from '../media/sdp.ts';
import type { CallSignal } from '../signals/call-signal.ts';
import type { CallContext, NamedTrack } from './call-peer.ts';
import { watchLine } from './line-watch.ts';
import type { LocalTrack } from './media-slots.ts';
import { ownDescription } from './own-description.ts';
import { OPENING_MS, type RouteTier } from './route-tier.ts';
import { wakeSilentAudio } from './silent-audio.ts';

/** Seals the media at a transceiver, from its first moment on. Returns false when that is impossible, and then nothing is sent. */
export type SealPlace = (place: RTCRtpTransceiver) => boolean;

export type NegotiatedConnectionNeeds = {
  readonly connection: RTCPeerConnection;
  /** This side gives way when both offer at once. */
  readonly polite: boolean;
  readonly tier: RouteTier;
  readonly tracks: readonly LocalTrack[];
  readonly rung: CameraRung | null;
  readonly seal: SealPlace | undefined;
  nextOffer(): number;
  transmit(signal: CallSignal): void;
  onTrack(received: NamedTrack): void;
  onConnected(): void;
  /** The connection cannot be repaired. */
  onFailed(): void;
  /** The far side has given this connection up. */
  isFormer(session: string): boolean;
  /**
   * The far side has a new connection instead of the last one. Or its first offer needs a new connection here, and `before` is
   * null. Called with the signals that it has sent so far.
   */
  onNewSession(said: readonly CallSignal[], before: string | null): void;
};

/** One connection that is described anew whenever a track comes or goes. */
export type NegotiatedConnection = {
  send(tracks: readonly LocalTrack[]): void;
  limitCamera(rung: CameraRung | null): void;
  handleSignal(signal: CallSignal): void;
  /** Repeats signals that may have been lost. */
  repeat(): void;
  /** Continues to carry media, but sends and accepts no more signals. */
  retire(): void;
  close(): void;
};

const RESEND = { firstMs: 1000, longestMs: 8000, spread: 0.2 };
/** After this time without an answer, the far side has lost the state to which this side's offer belongs. */
const WEDGED_MS = 10_000;
const SILENT_MS = 6000;
const MOST_EARLY_CANDIDATES = 64;

type Answered = { readonly seq: number | undefined; readonly offer: string; readonly answer: string | undefined };

export function createNegotiatedConnection(
  context: CallContext,
  needs: NegotiatedConnectionNeeds,
): NegotiatedConnection {
  const { clock } = context;
  const { connection, polite, tier, transmit, seal } = needs;
  const senders = new Map<MediaStreamTrack, RTCRtpSender>();
  const woken = new WeakSet<RTCRtpSender>();
  let { rung, tracks } = needs;
  let session: DescribedSession | null = null;
  /** The number of this side's offer, until it is answered. */
  let offered: number | null = null;
  let answered: Answered | null = null;
  let early: readonly RTCIceCandidateInit[] = [];
  let isDescribed = false;
  /** No more signals are sent or accepted. */
  let isClosed = false;
  const inTurn = createTurns();
  let stopRepeating = () => {};
  let stopWedge = () => {};
  let stopListening = () => {};

  /** The engine can do only one step at a time. */
  function enqueue(step: () => Promise<void>): void {
    void inTurn(async () => {
      if (isClosed) return;
      try {
        await step();
      } catch (error) {
        // the message may contain a part of the description
        if (!isClosed) console.warn(`A call connection did not take a step: ${(error as Error).name}`);
      }
    });
  }

  function say(signal: CallSignal): void {
    if (!isClosed)
      transmit(
        signal.sdp === undefined ? signal : { ...signal, sdp: sanitiseSdpCandidates(withoutStrayFeedback(signal.sdp)) },
      );
  }

  async function describe(): Promise<string | undefined> {
    isDescribed = false;
    const sdp = await ownDescription(connection, clock);
    isDescribed = true;
    return sdp;
  }

  const sayOffer = () => {
    if (offered === null) return;
    const sdp = connection.localDescription?.sdp;
    say({ type: 'offer', sdp, seq: offered, ...(tier !== 'forwarder' && { tier }) });
  };
  function sayAnswer(): void {
    const { seq, answer } = answered ?? {};
    if (answer) say({ type: 'answer', sdp: answer, ...(seq !== undefined && { re: seq }) });
  }

  async function offer(): Promise<void> {
    if (connection.signalingState !== 'stable') return; // the engine asks again
    await avoidCollisions(connection);
    await describe();
    offered = needs.nextOffer();
    sayOffer();
    repeatLater(0);
    if (!polite) stopWedge = clock.later(() => enqueue(withdraw), WEDGED_MS);
  }

  function repeatLater(attempt: number): void {
    const again = () => {
      sayOffer();
      repeatLater(attempt + 1);
    };
    stopRepeating = clock.later(again, growingWait(RESEND, attempt, context.random));
  }

  function settle(): void {
    offered = null;
    stopRepeating();
    stopWedge();
  }

  /** The engine makes a new offer by itself, and by then knows what the far side wants. */
  async function withdraw(): Promise<void> {
    if (connection.signalingState !== 'have-local-offer') return;
    settle();
    await connection.setLocalDescription({ type: 'rollback' });
  }

  async function takeOffer(signal: CallSignal, sdp: string): Promise<void> {
    const { seq } = signal;
    if (answered && sameDescription(answered.offer, sdp)) {
      answered = { ...answered, seq };
      return sayAnswer();
    }
    const described = sdpSession(sdp);
    // a late copy, whatever its number, because a side that starts anew counts from one
    if (described && needs.isFormer(described.id)) return;
    const isFirstOfBoth = session === null && offered !== null;
    if (isNewSession(session, described) || (isFirstOfBoth && polite && firstOffersCollide(connection, sdp))) {
      const candidates = early.filter(({ usernameFragment }) => usernameFragment === described?.ufrag);
      const said = candidates.map((candidate): CallSignal => ({ type: 'ice', candidate: JSON.stringify(candidate) }));
      return needs.onNewSession([signal, ...said], session?.id ?? null);
    }
    // a late copy would restore an outdated state
    if (seq !== undefined && answered?.seq !== undefined && seq < answered.seq) return;
    if (connection.signalingState !== 'stable' && !polite) return;
    settle();
    await connection.setRemoteDescription({ type: 'offer', sdp });
    session = described;
    answered = { seq, offer: sdp, answer: await describe() };
    sayAnswer();
    await takeEarlyCandidates();
  }

  async function takeAnswer({ re }: CallSignal, sdp: string): Promise<void> {
    if (connection.signalingState !== 'have-local-offer' || (re !== undefined && re !== offered)) return;
    settle();
    await connection.setRemoteDescription({ type: 'answer', sdp });
    session = sdpSession(sdp);
    await takeEarlyCandidates();
  }

  async function takeCandidate(text: string): Promise<void> {
    const candidate = parseJson(text) as RTCIceCandidateInit | undefined;
    if (!candidate?.candidate) return;
    const { usernameFragment } = candidate;
    const isOfThis = session !== null && (!usernameFragment || usernameFragment === session.ufrag);
    // a candidate that the engine refuses is only one path less
    if (isOfThis) await connection.addIceCandidate(candidate).catch(() => {});
    else early = [...early, candidate].slice(-MOST_EARLY_CANDIDATES);
  }

  async function takeEarlyCandidates(): Promise<void> {
    const waiting = early;
    early = [];
    for (const candidate of waiting) await connection.addIceCandidate(candidate).catch(() => {});
  }

  async function fill(): Promise<void> {
    const wanted = new Set(tracks.map(({ track }) => track));
    for (const [track, sender] of senders) {
      if (wanted.has(track)) continue;
      takeOut(sender);
      senders.delete(track);
    }
    for (const track of wanted) {
      if (senders.has(track)) continue;
      const stream = new MediaStream([track]);
      // an existing sender would already have missed its first moment
      const place = seal && connection.addTransceiver(track, { direction: 'sendonly', streams: [stream] });
      if (place && !seal(place)) return needs.onFailed();
      senders.set(track, place?.sender ?? connection.addTrack(track, stream));
    }
    limitPictures();
  }

  function takeOut(sender: RTCRtpSender): void {
    const isOfSender = (place: RTCRtpTransceiver) => place.sender === sender;
    // the next track takes its place in the description
    if (seal) connection.getTransceivers().find(isOfSender)?.stop();
    else connection.removeTrack(sender);
  }

  /** An engine that refuses a limit sends as before. */
  function limitPictures(): void {
    for (const { role, track } of tracks) {
      const sender = senders.get(track);
      if (sender && role === 'camera') applySenderEncoding(sender, rung).catch(() => {});
      if (sender && role === 'screen') applyScreenEncoding(sender).catch(() => {});
    }
  }

  const line = watchLine({
    connection,
    clock,
    openingMs: OPENING_MS[tier],
    onFailed: needs.onFailed,
    findNewWay() {
      context.allowRelays(connection);
      connection.restartIce(); // the engine then asks for an offer
    },
    onConnected() {
      limitPictures();
      stopListening();
      stopListening = clock.later(() => enqueue(() => wakeSilentAudio(connection, woken)), SILENT_MS);
      needs.onConnected();
    },
  });
  connection.addEventListener('negotiationneeded', () => enqueue(offer));
  connection.addEventListener('icecandidate', ({ candidate }) => {
    const clean = sanitiseCandidate(candidate?.candidate ?? '');
    if (!clean || !isDescribed) return;
    say({ type: 'ice', candidate: JSON.stringify({ ...candidate?.toJSON(), candidate: clean.line }) });
  });
  connection.addEventListener('track', ({ track, transceiver }) => {
    if (seal?.(transceiver) === false) return;
    const trackId = sentTrackId(connection.remoteDescription?.sdp ?? '', transceiver.mid ?? '');
    if (trackId && !isClosed) needs.onTrack({ trackId, track, transceiver });
  });

  function retire(): void {
    isClosed = true;
    settle();
    stopListening();
    line.stop();
  }

  // a side that sends nothing still has to receive
  if (tracks.length === 0) {
    const place = connection.addTransceiver('audio', { direction: 'recvonly' });
    seal?.(place);
  }
  enqueue(fill);

  return {
    send(next) {
      tracks = next;
      if (!isClosed) return enqueue(fill);
      const wanted = new Set(tracks.map(({ track }) => track));
      for (const [track, sender] of senders) if (!wanted.has(track)) sender.replaceTrack(null).catch(() => {});
    },
    limitCamera(next) {
      rung = next;
      limitPictures();
    },
    handleSignal(signal) {
      const { type, sdp, candidate } = signal;
      if (type === 'offer' && sdp) enqueue(() => takeOffer(signal, sdp));
      else if (type === 'answer' && sdp) enqueue(() => takeAnswer(signal, sdp));
      else if (type === 'ice' && candidate) enqueue(() => takeCandidate(candidate));
    },
    repeat() {
      if (offered === null) sayAnswer();
      else sayOffer();
    },
    retire,
    close() {
      retire();
      connection.close();
    },
  };
}
