import { readFileSync } from 'node:fs';
import {
  ALL_FORMATS,
  BlobSource,
  BufferTarget,
  EncodedAudioPacketSource,
  EncodedPacketSink,
  Input,
  type InputTrack,
  MkvOutputFormat,
  Output,
} from 'mediabunny';
import { expect, test } from 'vitest';
import { toHex } from '../../../../lib/crypto/bytes.ts';
import { cleanMedia, type MediaKind } from './clean-media.ts';
import { REFUSALS } from './refusals.ts';

const sample = (name: string) => new File([readFileSync(new URL(`./samples/${name}`, import.meta.url))], name);
const open = (file: Blob) => new Input({ source: new BlobSource(file), formats: ALL_FORMATS });

async function packetsOf(track: InputTrack): Promise<string[]> {
  const packets = [];
  for await (const { data, timestamp } of new EncodedPacketSink(track).packets()) {
    packets.push(`${timestamp.toFixed(3)} ${toHex(data)}`);
  }
  return packets;
}

const tracksOf = async (file: Blob) => Promise.all((await open(file).getTracks()).map(packetsOf));

test.each<[string, MediaKind, string]>([
  ['film.mp4', 'mp4', 'video/mp4'],
  ['film.mov', 'mp4', 'video/quicktime'],
  ['film.webm', 'webm', 'video/webm'],
  ['film.mkv', 'webm', 'video/x-matroska'],
  ['sound.mp3', 'mp3', 'audio/mpeg'],
  ['sound.wav', 'wav', 'audio/wav'],
  ['sound.flac', 'flac', 'audio/flac'],
  ['sound.ogg', 'ogg', 'audio/ogg'],
  ['sound.opus.ogg', 'ogg', 'audio/ogg'],
])('%s keeps its sound and pictures as they are coded', async (name, kind, type) => {
  const clean = await cleanMedia(sample(name), kind);
  expect(clean.type).toBe(type);
  expect(await tracksOf(clean)).toEqual(await tracksOf(sample(name)));
});

test('a film that was held upright stays so, and does not say when it was made', async () => {
  const clean = open(await cleanMedia(sample('film.mov'), 'mp4'));
  expect(await (await clean.getPrimaryVideoTrack())?.getRotation()).toBe(90);
  expect(await clean.getMetadataTags()).toEqual({});
});

test('a film with too many tracks stays here', async () => {
  const track = await open(sample('sound.opus.ogg')).getPrimaryAudioTrack();
  const [packet, decoderConfig] = [
    await (track && new EncodedPacketSink(track).getFirstPacket()),
    await track?.getDecoderConfig(),
  ];
  const fileWith = async (count: number) => {
    const output = new Output({ format: new MkvOutputFormat(), target: new BufferTarget() });
    const sources = Array.from({ length: count }, () => new EncodedAudioPacketSource('opus'));
    for (const source of sources) output.addAudioTrack(source);
    await output.start();
    for (const source of sources) if (packet && decoderConfig) await source.add(packet, { decoderConfig });
    await output.finalize();
    return new File([output.target.buffer ?? ''], 'a.mkv');
  };
  expect((await cleanMedia(await fileWith(16), 'webm')).type).toBe('video/x-matroska');
  await expect(cleanMedia(await fileWith(17), 'webm')).rejects.toThrow(REFUSALS.media);
});
