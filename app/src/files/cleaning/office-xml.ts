import { utf8 } from '../../../../lib/crypto/bytes.ts';
import { refusal } from './refusals.ts';

const OPEN_DOCUMENT = /^urn:oasis:names:tc:opendocument:xmlns:(text|table):1\.0$/;
/** Formulas keep their own source in an annotation. */
const FORMULA = 'http://www.w3.org/1998/Math/MathML';
const RELATIONSHIPS = /\/officeDocument\/(2006\/)?relationships$/;

const words = (text: string): ReadonlySet<string> => new Set(text.trim().split(/\s+/));

/** Removed with all that they hold: notes, deleted text, and how something looked before a change. */
const TELLING_ELEMENTS = words(`
  annotation annotation-end comment commentRangeStart commentRangeEnd commentReference
  del moveFrom moveFromRangeStart moveFromRangeEnd moveToRangeStart moveToRangeEnd
  customXmlInsRangeStart customXmlInsRangeEnd customXmlDelRangeStart customXmlDelRangeEnd
  customXmlMoveFromRangeStart customXmlMoveFromRangeEnd customXmlMoveToRangeStart customXmlMoveToRangeEnd
  rPrChange pPrChange sectPrChange tblPrChange tblPrExChange tblGridChange trPrChange tcPrChange numberingChange
  cellIns cellDel cellMerge attachedTemplate printerSettings rsids absPath customWorkbookViews customSheetViews
`);
/** The same in OpenDocument, where other elements share these names. */
const CHANGES = words('tracked-changes change change-start change-end');
/** Text that was added or moved here stays, as if the change had been accepted. */
const ACCEPTED_ELEMENTS = words('ins moveTo');

const TELLING_ATTRIBUTES = words('author initials date created modified lastModifiedBy paraId textId');
const EDITING_SESSION = /^rsid/i;
const ATTRIBUTES_OF: Readonly<Record<string, ReadonlySet<string>>> = {
  pageSetup: words('id'),
  connection: words('sourceFile odcFile'),
  textPr: words('sourceFile'),
  fileSharing: words('userName'),
  scenario: words('user comment'),
  pivotCacheDefinition: words('refreshedBy refreshedDate refreshedDateIso'),
};

/** Cells tell nothing, and a large table has millions of them: read with the rest, they would hold up the page. */
const [CELLS, CELLS_END] = ['<sheetData>', '</sheetData>'];

export const readXml = (bytes: Uint8Array): Document => parse(textOf(bytes));

/** `droppedIds` are the relationships of this part that are gone: what called them would point to nothing. */
export function cleanXml(
  bytes: Uint8Array,
  droppedIds: ReadonlySet<string>,
  isDropped: (part: string) => boolean,
): Uint8Array {
  const text = textOf(bytes);
  const [start, end] = [text.indexOf(CELLS), text.lastIndexOf(CELLS_END)];
  if (start < 0 || end < start) return writeXml(cleanElements(parse(text), droppedIds, isDropped));
  const xml = parse(text.slice(0, start + CELLS.length) + text.slice(end));
  const cells = text.slice(start, end) + CELLS_END;
  return writeXml(cleanElements(xml, droppedIds, isDropped), (clean) => clean.replace('<sheetData/>', () => cells));
}

export function writeXml(xml: Document, complete = (text: string) => text): Uint8Array {
  // the serialiser leaves carriage returns as they are, and the next reader would take them for line feeds
  const text = new XMLSerializer().serializeToString(xml.documentElement).replaceAll('\r', '&#13;');
  return utf8(`<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n${complete(text)}`);
}

function textOf(bytes: Uint8Array): string {
  const text = new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  // no office program writes these, and they can blow a small file up beyond all memory
  if (/<!(DOCTYPE|ENTITY)/i.test(text)) throw refusal('document');
  return text;
}

function parse(text: string): Document {
  const xml = new DOMParser().parseFromString(text, 'application/xml');
  if (xml.querySelector('parsererror')) throw refusal('document');
  return xml;
}

function cleanElements(xml: Document, droppedIds: ReadonlySet<string>, isDropped: (part: string) => boolean): Document {
  for (const element of [...xml.getElementsByTagName('*')]) {
    if (tells(element) || isEntryOf(element, isDropped)) element.remove();
    else if (ACCEPTED_ELEMENTS.has(element.localName)) element.replaceWith(...element.childNodes);
    else cleanAttributes(element, droppedIds);
  }
  return xml;
}

function tells({ localName, namespaceURI }: Element): boolean {
  if (CHANGES.has(localName)) return OPEN_DOCUMENT.test(namespaceURI ?? '');
  return TELLING_ELEMENTS.has(localName) && namespaceURI !== FORMULA;
}

/** Both families keep a list of their parts. */
function isEntryOf(element: Element, isDropped: (part: string) => boolean): boolean {
  const { localName } = element;
  if (localName === 'Override') return isDropped((element.getAttribute('PartName') ?? '').replace(/^\//, ''));
  return localName === 'file-entry' && isDropped(element.getAttribute('manifest:full-path') ?? '');
}

function cleanAttributes(element: Element, droppedIds: ReadonlySet<string>): void {
  for (const attribute of [...element.attributes]) {
    const { localName, namespaceURI, value } = attribute;
    const tells =
      TELLING_ATTRIBUTES.has(localName) ||
      EDITING_SESSION.test(localName) ||
      ATTRIBUTES_OF[element.localName]?.has(localName);
    // a link into the sender's own folders
    if (localName === 'href' && /^file:/i.test(value)) throw refusal('document');
    if (tells) element.removeAttributeNode(attribute);
    else if (RELATIONSHIPS.test(namespaceURI ?? '') && droppedIds.has(value)) removeCaller(element);
  }
}

/** An extension must not be left empty. */
function removeCaller(element: Element): void {
  const parent = element.parentElement;
  if (parent?.localName === 'ext' && parent.childElementCount === 1) parent.remove();
  else element.remove();
}
