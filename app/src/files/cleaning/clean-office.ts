import { unzipSync, type Zippable, zipSync } from 'fflate';
import { utf8 } from '../../../../lib/crypto/bytes.ts';
import { sniffFileKind } from '../../../../lib/files/sniff.ts';
import { CANNOT_BE_CLEANED, isPicture, officeType, tellsAboutSender } from './office-parts.ts';
import { dropRelationships, isRelationshipList, ownerOf, tellingTargets } from './office-relationships.ts';
import { cleanXml, readXml, writeXml } from './office-xml.ts';
import { METADATA_CLEANING_MAX_BYTES, refusal } from './refusals.ts';
import { stripJpegMetadata } from './strip-jpeg.ts';

const MOST_PARTS = 10_000;
/** The earliest that an archive can say. */
const NO_DATE = new Date(1980, 0, 1);

const META = /(^|\/)meta\.xml$/;
const EMPTY_META = utf8(
  '<?xml version="1.0" encoding="UTF-8"?>\n<office:document-meta xmlns:office="urn:oasis:names:tc:opendocument:xmlns:office:1.0" office:version="1.2"><office:meta/></office:document-meta>',
);
const EMBEDDED_FILES = new Set(['zip', 'ole', 'pdf']);

type Parts = ReadonlyMap<string, Uint8Array<ArrayBuffer>>;

/**
 * Takes the document apart and puts it together again from what shows on its pages, with all changes accepted.
 * `cleanPicture` cleans a file by itself.
 */
export async function cleanOfficeDocument(
  fileName: string,
  archive: Uint8Array,
  cleanPicture: (picture: File) => Promise<File>,
): Promise<Blob> {
  try {
    const type = officeType(fileName);
    const clean = await cleanParts(readParts(archive), cleanPicture);
    return new Blob([zipSync(clean, { level: 6, mtime: NO_DATE })], { type });
  } catch {
    throw refusal('document');
  }
}

/** Everything is tested before it is unpacked: a small archive can hold more than there is memory. */
function readParts(archive: Uint8Array): Parts {
  let [count, size] = [0, 0];
  const parts = unzipSync(archive, {
    filter: ({ name, originalSize }) => {
      count += 1;
      size += originalSize;
      if (count > MOST_PARTS || size > METADATA_CLEANING_MAX_BYTES || CANNOT_BE_CLEANED.test(name)) {
        throw refusal('document');
      }
      return !name.endsWith('/');
    },
  });
  return new Map(Object.entries(parts) as [string, Uint8Array<ArrayBuffer>][]);
}

async function cleanParts(parts: Parts, cleanPicture: (picture: File) => Promise<File>): Promise<Zippable> {
  const mimetype = parts.get('mimetype');
  if (!mimetype && !parts.has('[Content_Types].xml')) throw refusal('document');
  const { lists, droppedIds, isDropped } = dropTellingParts(parts, !!mimetype);
  // readers of OpenDocument look for its type at a fixed place in the file
  const clean: Zippable = mimetype ? { mimetype: [mimetype, { level: 0 }] } : {};
  for (const [name, bytes] of parts) {
    const list = lists.get(name);
    if (name === 'mimetype' || isDropped(name)) continue;
    if (list) clean[name] = writeXml(list);
    else if (mimetype && META.test(name)) clean[name] = EMPTY_META;
    else if (/\.xml$/i.test(name)) clean[name] = cleanXml(bytes, droppedIds.get(name) ?? new Set(), isDropped);
    else clean[name] = isPicture(name) ? await pictureIn(name, bytes, cleanPicture) : plainPart(bytes);
  }
  return clean;
}

/** Some parts are known by their names, others only by the relationship that leads to them. */
function dropTellingParts(parts: Parts, openDocument: boolean) {
  const lists = new Map<string, Document>();
  for (const [name, bytes] of parts) if (isRelationshipList(name)) lists.set(name, readXml(bytes));
  const telling = new Set([...lists].flatMap(([name, list]) => tellingTargets(list, ownerOf(name))).map(lower));
  const isDropped = (part: string): boolean =>
    tellsAboutSender(part, openDocument) ||
    telling.has(lower(part)) ||
    (isRelationshipList(part) && isDropped(ownerOf(part)));

  const droppedIds = new Map<string, ReadonlySet<string>>();
  for (const [name, list] of lists) {
    if (!isDropped(name)) droppedIds.set(ownerOf(name), dropRelationships(list, ownerOf(name), isDropped));
  }
  return { lists, droppedIds, isDropped };
}

async function pictureIn(
  part: string,
  bytes: Uint8Array<ArrayBuffer>,
  cleanPicture: (picture: File) => Promise<File>,
): Promise<Uint8Array> {
  // documents show a photo as it lies in the file: drawn anew and upright, it would not fit its place
  if (sniffFileKind(bytes) === 'jpeg') return stripJpegMetadata(bytes);
  const name = part.slice(part.lastIndexOf('/') + 1);
  const clean = await cleanPicture(new File([bytes], name));
  // the document calls it by its old name
  if (clean.name !== name) throw refusal('document');
  return new Uint8Array(await clean.arrayBuffer());
}

function plainPart(bytes: Uint8Array): Uint8Array {
  if (EMBEDDED_FILES.has(sniffFileKind(bytes))) throw refusal('document');
  return bytes;
}

const lower = (part: string): string => part.toLowerCase();
