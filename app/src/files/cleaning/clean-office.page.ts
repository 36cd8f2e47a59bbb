import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate';
import { describe, expect, test } from 'vitest';
import { cleanOfficeDocument } from './clean-office.ts';
import { bytesOf, sample } from './cleaning-fixture.ts';
import { REFUSALS } from './refusals.ts';

type Texts = Readonly<Record<string, string>>;

const TYPES = { '[Content_Types].xml': '<Types><Override PartName="/docProps/core.xml"/></Types>' };
const RELATIONSHIPS = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
const relationships = (...list: string[]) => `<Relationships>${list.join('')}</Relationships>`;
const relationship = (id: string, type: string, target: string, more = '') =>
  `<Relationship Id="${id}" Type="${RELATIONSHIPS}/${type}" Target="${target}"${more}/>`;

/** Cleans a document of these parts and gives the parts that are left. Pictures pass as they are. */
async function cleaned(parts: Texts, name = 'a.docx', cleanPicture = async (picture: File) => picture): Promise<Texts> {
  const archive = zipSync(Object.fromEntries(Object.entries(parts).map(([part, text]) => [part, strToU8(text)])));
  const clean = unzipSync(await bytesOf(await cleanOfficeDocument(name, archive, cleanPicture)));
  return Object.fromEntries(
    Object.entries(clean).map(([part, bytes]) => [part, strFromU8(bytes).replace(/^<\?xml.*\?>\n/, '')]),
  );
}

test.each([
  { what: 'added and moved text stays', xml: 'a<ins author="A">b</ins><moveTo>c</moveTo>', clean: 'abc' },
  { what: 'deleted and moved text goes', xml: 'a<del>b</del><moveFrom>c</moveFrom>', clean: 'a' },
  {
    what: 'an earlier look goes whole',
    xml: '<rPr><b/><rPrChange author="A"><i/></rPrChange></rPr>',
    clean: '<rPr><b/></rPr>',
  },
  { what: 'notes go', xml: 'a<commentRangeStart/>b<commentReference/>', clean: 'ab' },
  {
    what: 'names, dates and editing sessions go',
    xml: '<p author="A" date="1" rsidR="2" id="3">a</p>',
    clean: '<p id="3">a</p>',
  },
  {
    what: 'a table in another form stays',
    xml: '<sheetData a="b"><row/></sheetData>',
    clean: '<sheetData a="b"><row/></sheetData>',
  },
  { what: 'the folder of the file goes', xml: '<absPath url="/home/A"/>a', clean: 'a' },
  {
    what: 'line breaks stay',
    xml: '<t a="b&#10;&#9;c" xml:space="preserve"> d&#13; </t>',
    clean: '<t a="b&#10;&#9;c" xml:space="preserve"> d&#13; </t>',
  },
])('in a document $what', async ({ xml, clean }) => {
  const parts = await cleaned({ ...TYPES, 'word/document.xml': `<document>${xml}</document>` });
  expect(parts['word/document.xml']).toBe(`<document>${clean}</document>`);
});

test('the cells of a sheet stay as they are, while what stands round them is cleaned', async () => {
  const cells = '<sheetData><row r="1"><c><v>$&amp;</v></c></row></sheetData>';
  const sheet = `<worksheet><customSheetViews/>${cells}<pageSetup id="1" scale="50"/></worksheet>`;
  const parts = await cleaned({ ...TYPES, 'xl/sheet.xml': sheet }, 'a.xlsx');
  expect(parts['xl/sheet.xml']).toBe(`<worksheet>${cells}<pageSetup scale="50"/></worksheet>`);
});

test('no part is left that tells about authors, and nothing points to one', async () => {
  const slide = `<sld xmlns:r="${RELATIONSHIPS}"><extLst><ext><commentRel r:id="notes"/></ext></extLst><pic r:embed="pic"/></sld>`;
  const parts = await cleaned({
    '[Content_Types].xml':
      '<Types><Override PartName="/ppt/authors.xml"/><Override PartName="/ppt/slide.xml"/></Types>',
    '_rels/.rels': relationships(
      relationship('a', 'officeDocument', 'ppt/slide.xml'),
      relationship('b', 'metadata/core-properties', '/package/core.psmdcp'),
    ),
    'package/core.psmdcp': 'A',
    'ppt/slide.xml': slide,
    'ppt/_rels/slide.xml.rels': relationships(
      relationship('notes', 'comments', 'comments/modernComment_1.xml'),
      relationship('who', 'authors', 'authors.xml'),
      relationship('before', 'changesInfo', 'changesInfos/changesInfo1.xml'),
      relationship('pic', 'image', '../media/a.txt'),
      relationship('web', 'hyperlink', 'https://example.org/', ' TargetMode="External"'),
    ),
    'ppt/authors.xml': '<a/>',
    'ppt/changesInfos/changesInfo1.xml': '<a/>',
    'ppt/comments/modernComment_1.xml': '<a/>',
    'ppt/comments/_rels/modernComment_1.xml.rels': relationships(),
    'media/a.txt': 'shown',
  });
  expect(parts).toEqual({
    '[Content_Types].xml': '<Types><Override PartName="/ppt/slide.xml"/></Types>',
    '_rels/.rels': relationships(relationship('a', 'officeDocument', 'ppt/slide.xml')),
    'ppt/slide.xml': `<sld xmlns:r="${RELATIONSHIPS}"><extLst/><pic r:embed="pic"/></sld>`,
    'ppt/_rels/slide.xml.rels': relationships(
      relationship('pic', 'image', '../media/a.txt'),
      relationship('web', 'hyperlink', 'https://example.org/', ' TargetMode="External"'),
    ),
    'media/a.txt': 'shown',
  });
});

describe('a document stays here', () => {
  const link = (type: string) => ({
    'word/_rels/document.xml.rels': relationships(
      relationship('a', type, 'file:///home/A/a.dotx', ' TargetMode="External"'),
    ),
  });

  test.each<{ with: string; parts: Texts; name?: string }>([
    { with: 'macros', parts: { 'word/vbaProject.bin': 'a' } },
    { with: 'a file inside', parts: { 'word/embeddings/a.bin': 'a' } },
    { with: 'a file inside that has no name', parts: { 'Object 1': 'PK\x03\x04' } },
    { with: 'a signature', parts: { '_xmlsignatures/sig1.xml': '<a/>' } },
    { with: 'a link into a folder', parts: link('hyperlink') },
    { with: 'a template in a folder', parts: link('attachedTemplate') },
    { with: 'entities', parts: { 'word/document.xml': '<!DOCTYPE a [<!ENTITY b "c">]><a>&b;</a>' } },
    { with: 'broken text', parts: { 'word/document.xml': '<a>' } },
    { with: 'a way out of its folder', parts: { '../a.xml': '<a/>' } },
    { with: 'an unknown kind', parts: {}, name: 'a.docm' },
    { with: 'no list of its parts', parts: { '[Content_Types].xml': '' } },
  ])('with $with', async ({ parts, name }) => {
    await expect(cleaned({ ...TYPES, ...parts }, name)).rejects.toThrow(REFUSALS.document);
  });

  test('with a picture that becomes another kind', async () => {
    const redrawn = async () => new File(['a'], 'a.png');
    await expect(cleaned({ ...TYPES, 'word/media/a.svg': '<svg/>' }, 'a.docx', redrawn)).rejects.toThrow(
      REFUSALS.document,
    );
  });
});

test('an OpenDocument file says first what it is, and nothing about who wrote it', async () => {
  const file = await sample('office.odt');
  const clean = await bytesOf(await cleanOfficeDocument(file.name, await bytesOf(file), async (picture) => picture));
  // programs that look at the first bytes find the type at this place
  expect(strFromU8(clean.subarray(30, 77))).toBe('mimetypeapplication/vnd.oasis.opendocument.text');
  const parts = unzipSync(clean);
  expect(strFromU8(parts['meta.xml'] ?? strToU8(''))).toContain('<office:meta/>');
  expect(parts).not.toHaveProperty('settings.xml');
  const text = new DOMParser().parseFromString(strFromU8(parts['content.xml'] ?? strToU8('')), 'text/xml');
  expect(text.querySelector('text')?.textContent?.trim()).toBe('Shown first. Shown last. Shown later.');
});

test('a photo in a document is not turned: its place there was made for it as it lies', async () => {
  const photo = await bytesOf(await sample('photo.jpg'));
  const archive = zipSync({ '[Content_Types].xml': strToU8('<Types/>'), 'word/media/photo.jpg': photo });
  const clean = unzipSync(await bytesOf(await cleanOfficeDocument('a.docx', archive, async (picture) => picture)));
  const picture = await createImageBitmap(new Blob([new Uint8Array(clean['word/media/photo.jpg'] ?? [])]));
  expect([picture.width, picture.height]).toEqual([60, 40]);
});
