import { type FileKind, sniffFileKind } from '../../../lib/files/sniff.ts';
import { untilAborted } from '../../../lib/flow/until-aborted.ts';
import { cleanGifMetadata } from './cleaning/clean-gif.ts';
import { cleanPngMetadata } from './cleaning/clean-png.ts';
import { cleanWebpMetadata } from './cleaning/clean-webp.ts';
import { reencodeImage } from './cleaning/reencode-image.ts';
import { METADATA_CLEANING_MAX_BYTES, refusal } from './cleaning/refusals.ts';

/** Text in which programs keep nothing about who wrote it. */
const PLAIN_TEXT = /\.(txt|md|csv|tsv|log|json|ya?ml|srt|vtt)$/i;

/** Pictures that get another type get its extension. */
const EXTENSIONS: Readonly<Record<string, { readonly fits: RegExp; readonly extension: string }>> = {
  'image/png': { fits: /\.png$/i, extension: '.png' },
  'image/jpeg': { fits: /\.jpe?g$/i, extension: '.jpg' },
};

/** By file object, held weakly. A clean file stands here as its own result. */
const cleanings = new WeakMap<File, Promise<File>>();

/**
 * Gives a copy that tells nothing about its sender: no place, camera, author, date or comment. What cannot be cleaned
 * is refused with the sentence that the person reads. One file is cleaned once, however often it is asked for; whoever
 * gives up waiting does not stop it for the others.
 */
export const cleanMetadataOnce = (file: File, signal?: AbortSignal): Promise<File> =>
  untilAborted(() => cleanings.get(file) ?? startCleaning(file), signal);

function startCleaning(file: File): Promise<File> {
  const cleaning = cleanMetadata(file);
  cleanings.set(file, cleaning);
  cleaning.then(
    (clean) => cleanings.set(clean, cleaning),
    () => cleanings.delete(file),
  );
  return cleaning;
}

async function cleanMetadata(file: File): Promise<File> {
  if (file.size > METADATA_CLEANING_MAX_BYTES) throw refusal('size');
  if (file.size === 0) throw refusal();
  const bytes = new Uint8Array(await file.arrayBuffer());
  const clean = await cleanKind(sniffFileKind(bytes), file, bytes);
  if (clean.size === 0 || clean.size > METADATA_CLEANING_MAX_BYTES) throw refusal();
  return new File([clean], nameFor(file.name, clean.type), { type: clean.type, lastModified: 0 });
}

/** Goes by what the bytes are: names and declared types are often wrong. */
async function cleanKind(kind: FileKind, file: File, bytes: Uint8Array<ArrayBuffer>): Promise<Blob> {
  switch (kind) {
    case 'gif':
      return new Blob([cleanGifMetadata(bytes)], { type: 'image/gif' });
    case 'webp':
      return new Blob([cleanWebpMetadata(bytes)], { type: 'image/webp' });
    case 'png': {
      const png = cleanPngMetadata(bytes);
      // drawing an animation anew would leave its first picture only
      return png.animated ? new Blob([png.bytes], { type: 'image/png' }) : reencodeImage(file, 'image/png');
    }
    case 'jpeg':
      return reencodeImage(file, 'image/jpeg');
    case 'avif':
      if (String.fromCharCode(...bytes.subarray(8, 12)) === 'avis') throw refusal();
      return reencodeImage(file, 'image/png');
    case 'heic':
    case 'bmp':
    case 'ico':
      return reencodeImage(file, 'image/png');
    case 'svg':
      // the engine goes by the type here, and a file from elsewhere may have none
      return reencodeImage(new Blob([bytes], { type: 'image/svg+xml' }), 'image/png');
    case 'mp4':
    case 'webm':
    case 'ogg':
    case 'mp3':
    case 'wav':
    case 'flac':
      return (await import('./cleaning/clean-media.ts')).cleanMedia(file, kind);
    case 'pdf':
      return (await import('./cleaning/clean-pdf.ts')).cleanPdf(bytes);
    case 'zip':
      return (await import('./cleaning/clean-office.ts')).cleanOfficeDocument(file.name, bytes, cleanMetadataOnce);
    case 'text':
      if (PLAIN_TEXT.test(file.name)) return new Blob([bytes], { type: 'text/plain' });
      throw refusal();
    default:
      throw refusal();
  }
}

function nameFor(name: string, type: string): string {
  const wanted = EXTENSIONS[type];
  return !wanted || wanted.fits.test(name) ? name : name.replace(/\.[^.]*$/, '') + wanted.extension;
}
