import type { StreamTargetChunk } from 'mediabunny';
import type { MediaKind } from '../../files/cleaning/clean-media.ts';

const KINDS: readonly (readonly [ending: string, kind: MediaKind])[] = [
  ['.webm', 'webm'],
  ['.ogg', 'ogg'],
];

/** The engine writes a recording as it comes, without a word of how long it is. Players need that to jump. */
export async function finishFile(file: File): Promise<File> {
  if (file.size === 0) return file;
  const [, kind = 'mp4'] = KINDS.find(([ending]) => file.name.endsWith(ending)) ?? [];
  try {
    const [{ StreamTarget }, { repackMedia }] = await Promise.all([
      import('mediabunny'),
      import('../../files/cleaning/clean-media.ts'),
    ]);
    // the engine keeps large blobs on the disk: a long recording does not fit into memory twice
    let whole = new Blob();
    const writable = new WritableStream<StreamTargetChunk>({
      write({ data, position }) {
        if (position > whole.size) throw new Error('A part of the recording is missing.');
        whole = new Blob([whole.slice(0, position), data, whole.slice(position + data.byteLength)]);
      },
    });
    await repackMedia(file, kind, new StreamTarget(writable, { chunked: true }));
    return new File([whole], file.name, { type: file.type });
  } catch (error) {
    console.warn('A recording stays without its duration:', error);
    return file;
  }
}
