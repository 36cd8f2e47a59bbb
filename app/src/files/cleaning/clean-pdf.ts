import {
  PDFArray,
  PDFDict,
  PDFDocument,
  PDFHexString,
  PDFInvalidObject,
  PDFName,
  type PDFObject,
  PDFRawStream,
  PDFRef,
  PDFSignature,
  PDFStream,
  PDFString,
} from '@cantoo/pdf-lib';
import { refusal } from './refusals.ts';
import { stripJpegMetadata } from './strip-jpeg.ts';

/** What stays of the document's own entries: its pages, and which layers of them are hidden. */
const KEPT_IN_CATALOG = new Set(['Type', 'Pages', 'OCProperties']);
const TELLS = ['Metadata', 'PieceInfo', 'LastModified', 'Author', 'Creator', 'Producer', 'CreationDate', 'ModDate'];
/** Who wrote a note on a page, and when. Elsewhere these names mean other things. */
const TELLS_IN_NOTE = ['T', 'M', 'CreationDate', 'NM'];
const PLAIN_PICTURES = new Set([undefined, 'FlateDecode', 'CCITTFaxDecode']);

/** Keeps the pages and what they show. Forms become part of the page. */
export async function cleanPdf(bytes: Uint8Array): Promise<Blob> {
  try {
    const pdf = await PDFDocument.load(bytes, { updateMetadata: false });
    const form = pdf.getForm();
    if (form.getFields().some((field) => field instanceof PDFSignature)) throw refusal('document');
    form.flatten();
    // left out without a word, they would be missed by whoever gets the file
    if (pdf.catalog.Names()?.has(PDFName.of('EmbeddedFiles'))) throw refusal('document');
    for (const key of pdf.catalog.keys()) if (!KEPT_IN_CATALOG.has(key.decodeText())) pdf.catalog.delete(key);
    keepCleaned(pdf);
    const clean = await pdf.save({ useObjectStreams: true, addDefaultPage: false, updateFieldAppearances: false });
    return new Blob([clean], { type: 'application/pdf' });
  } catch {
    throw refusal('document');
  }
}

/** Walks from the pages to all that they use, cleans it on the way and drops the rest. */
function keepCleaned({ context, catalog }: PDFDocument): void {
  const { Root } = context.trailerInfo;
  if (!(Root instanceof PDFRef)) throw refusal('document');
  context.trailerInfo = { Root };
  const used = new Set<PDFObject>([Root]);
  const waiting: (PDFObject | undefined)[] = [catalog];
  while (waiting.length) {
    const object = waiting.pop();
    if (object instanceof PDFRef) {
      if (!used.has(object)) waiting.push(context.lookup(object));
      used.add(object);
    } else if (object instanceof PDFArray) {
      for (const item of object.asArray()) waiting.push(item);
    } else if (object instanceof PDFDict) {
      cleanDictionary(object);
      waiting.push(...object.values());
    } else if (object instanceof PDFStream) {
      cleanPicture(object);
      waiting.push(object.dict);
    } else if (object instanceof PDFInvalidObject) {
      throw refusal('document');
    }
  }
  for (const [ref] of context.enumerateIndirectObjects()) if (!used.has(ref)) context.delete(ref);
}

function cleanDictionary(dictionary: PDFDict): void {
  const file = get(dictionary, 'F');
  const holdsFile =
    nameIn(dictionary, 'Type') === 'Filespec' ||
    nameIn(dictionary, 'Subtype') === 'FileAttachment' ||
    dictionary.has(PDFName.of('EF')) ||
    file instanceof PDFString ||
    file instanceof PDFHexString;
  if (holdsFile || dictionary.has(PDFName.of('JS'))) throw refusal('document');
  const tells = dictionary.has(PDFName.of('Subtype')) ? [...TELLS, ...TELLS_IN_NOTE] : TELLS;
  for (const key of tells) dictionary.delete(PDFName.of(key));
}

/** Cameras and programs write into pictures too, in ways that only some kinds let us see. */
function cleanPicture(stream: PDFStream): void {
  if (nameIn(stream.dict, 'Subtype') !== 'Image') return;
  const filter = get(stream.dict, 'Filter');
  const name = filter instanceof PDFName ? filter.decodeText() : undefined;
  if (name === 'DCTDecode' && stream instanceof PDFRawStream) {
    stream.updateContents(stripJpegMetadata(stream.contents));
  } else if ((filter && !name) || !PLAIN_PICTURES.has(name)) throw refusal('document');
}

const get = (dictionary: PDFDict, key: string): PDFObject | undefined => dictionary.lookup(PDFName.of(key));

function nameIn(dictionary: PDFDict, key: string): string | undefined {
  const value = get(dictionary, key);
  return value instanceof PDFName ? value.decodeText() : undefined;
}
