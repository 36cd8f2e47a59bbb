import {
  BlobSource,
  BufferTarget,
  EncodedAudioPacketSource,
  EncodedPacketSink,
  EncodedVideoPacketSource,
  FLAC,
  FlacOutputFormat,
  Input,
  type InputAudioTrack,
  type InputVideoTrack,
  MATROSKA,
  MkvOutputFormat,
  MovOutputFormat,
  MP3,
  MP4,
  Mp3OutputFormat,
  Mp4OutputFormat,
  OGG,
  OggOutputFormat,
  Output,
  type OutputFormat,
  QTFF,
  type Target,
  WAVE,
  WavOutputFormat,
  WEBM,
  WebMOutputFormat,
} from 'mediabunny';
import { cleanCodecHeader } from './codec-header.ts';
import { METADATA_CLEANING_MAX_BYTES, refusal } from './refusals.ts';

const READABLE = [MP4, QTFF, WEBM, MATROSKA, OGG, MP3, WAVE, FLAC];
const MOST_TRACKS = 16;

export type MediaKind = 'mp4' | 'webm' | 'ogg' | 'mp3' | 'wav' | 'flac';

/** Packs sound and pictures, as they are coded, into a new container that says nothing else. */
export async function cleanMedia(file: File, kind: MediaKind): Promise<Blob> {
  const target = new BufferTarget();
  const type = await repackMedia(file, kind, target);
  const { buffer } = target;
  if (!buffer || buffer.byteLength > METADATA_CLEANING_MAX_BYTES) throw refusal('media');
  return new Blob([buffer], { type });
}

/** The same for files of any size, wherever the new one is to go. Gives its type. */
export async function repackMedia(file: File, kind: MediaKind, target: Target): Promise<string> {
  const input = new Input({ source: new BlobSource(file), formats: READABLE });
  const format = formatFor(kind, file.name);
  const output = new Output({ format, target });
  try {
    const tracks = (await input.getTracks()).filter((track) => track.isVideoTrack() || track.isAudioTrack());
    if (!tracks.length || tracks.length > MOST_TRACKS) throw refusal('media');
    const copies: (() => Promise<void>)[] = [];
    for (const track of tracks) {
      copies.push(track.isVideoTrack() ? await copyVideo(track, output) : await copyAudio(track, output));
    }
    // without a word about the time, the present one is written down
    output.setMetadataTags({ creationTime: null });
    await output.start();
    await Promise.all(copies.map((copy) => copy()));
    await output.finalize();
    return typeOf(
      format,
      kind,
      tracks.some((track) => track.isVideoTrack()),
    );
  } catch {
    // it has failed already: what ending it says changes nothing
    await output.cancel().catch(() => {});
    throw refusal('media');
  } finally {
    input.dispose();
  }
}

function formatFor(kind: MediaKind, name: string): OutputFormat {
  switch (kind) {
    case 'mp4':
      return /mov$/i.test(name) ? new MovOutputFormat() : new Mp4OutputFormat();
    case 'webm':
      return /mkv$/i.test(name) ? new MkvOutputFormat() : new WebMOutputFormat();
    case 'ogg':
      return new OggOutputFormat();
    case 'mp3':
      return new Mp3OutputFormat();
    case 'wav':
      return new WavOutputFormat();
    case 'flac':
      return new FlacOutputFormat();
  }
}

/** As whoever gets the file needs it for a player: "application/ogg" would show none. */
function typeOf(format: OutputFormat, kind: MediaKind, hasVideo: boolean): string {
  if (kind === 'ogg') return hasVideo ? 'video/ogg' : 'audio/ogg';
  return kind === 'mp4' && !hasVideo ? 'audio/mp4' : format.mimeType;
}

async function copyVideo(track: InputVideoTrack, output: Output): Promise<() => Promise<void>> {
  const [codec, decoderConfig] = [await track.getCodec(), await track.getDecoderConfig()];
  if (!codec || !decoderConfig || !output.format.getSupportedVideoCodecs().includes(codec)) throw refusal('media');
  const source = new EncodedVideoPacketSource(codec);
  output.addVideoTrack(source, { rotation: await track.getRotation(), flip: await track.getFlip() });
  return async () => {
    for await (const packet of new EncodedPacketSink(track).packets()) await source.add(packet, { decoderConfig });
    source.close();
  };
}

async function copyAudio(track: InputAudioTrack, output: Output): Promise<() => Promise<void>> {
  const [codec, config] = [await track.getCodec(), await track.getDecoderConfig()];
  if (!codec || !config || !output.format.getSupportedAudioCodecs().includes(codec)) throw refusal('media');
  const decoderConfig = cleanCodecHeader(codec, config);
  const source = new EncodedAudioPacketSource(codec);
  output.addAudioTrack(source);
  return async () => {
    for await (const packet of new EncodedPacketSink(track).packets()) await source.add(packet, { decoderConfig });
    source.close();
  };
}
