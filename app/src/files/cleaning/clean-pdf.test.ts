import { readFileSync } from 'node:fs';
import { PDFDict, PDFDocument, PDFName, PDFString } from '@cantoo/pdf-lib';
import { expect, test } from 'vitest';
import { cleanPdf } from './clean-pdf.ts';
import { REFUSALS } from './refusals.ts';

const sample = (name: string) => readFileSync(new URL(`./samples/${name}`, import.meta.url));
const open = (bytes: Uint8Array) => PDFDocument.load(bytes, { updateMetadata: false });
const cleaned = async (bytes: Uint8Array) => open(new Uint8Array(await (await cleanPdf(bytes)).arrayBuffer()));

async function drawn(draw: (pdf: PDFDocument) => unknown): Promise<Uint8Array> {
  const pdf = await PDFDocument.create();
  pdf.addPage([100, 100]);
  await draw(pdf);
  return pdf.save();
}

const addNote = (pdf: PDFDocument, note: PDFDict) => pdf.getPage(0).node.addAnnot(pdf.context.register(note));

/** Texts stand in a PDF as they are, or as two bytes a letter in hex. */
const tattles = (pdf: PDFDocument): boolean =>
  pdf.context.enumerateIndirectObjects().some(([, object]) => /Tattle|0054006100740074006C0065/i.test(`${object}`));

test('a printed document tells nothing about its author', async () => {
  const before = sample('office.pdf');
  expect(tattles(await open(before))).toBe(true);
  const pdf = await cleaned(before);
  expect(tattles(pdf)).toBe(false);
  expect(pdf.getPageCount()).toBe(1);
  expect(pdf.context.trailerInfo).toMatchObject({ Info: undefined, ID: undefined });
});

test('a note on a page loses who wrote it, and a link still finds its page', async () => {
  const pdf = await cleaned(
    await drawn((pdf) => {
      const { ref } = pdf.addPage([100, 200]);
      const note = { Subtype: 'Text', Contents: PDFString.of('Shown'), T: PDFString.of('Tattle'), Rect: [0, 0, 9, 9] };
      addNote(pdf, pdf.context.obj(note));
      addNote(pdf, pdf.context.obj({ Subtype: 'Link', Dest: [ref, 'Fit'], Rect: [0, 0, 9, 9] }));
    }),
  );
  const [note, link] =
    pdf
      .getPage(0)
      .node.Annots()
      ?.asArray()
      .map((ref) => pdf.context.lookup(ref, PDFDict)) ?? [];
  expect(`${note?.get(PDFName.of('Contents'))} ${note?.get(PDFName.of('T'))}`).toBe('(Shown) undefined');
  expect(`${link?.get(PDFName.of('Dest'))}`).toContain(`${pdf.getPage(1).ref}`);
});

test('a filled form becomes part of its page', async () => {
  const pdf = await cleaned(
    await drawn((pdf) => {
      const field = pdf.getForm().createTextField('Tattle');
      field.setText('Shown');
      field.addToPage(pdf.getPage(0));
    }),
  );
  expect(pdf.getForm().getFields()).toEqual([]);
  expect(tattles(pdf)).toBe(false);
  expect(`${pdf.getPage(0).node.Resources()}`).toContain('/XObject');
});

test.each<[string, (pdf: PDFDocument) => unknown]>([
  ['a file for the whole document', (pdf) => pdf.attach(new Uint8Array(3), 'a.txt')],
  [
    'a file on a page',
    (pdf) =>
      addNote(pdf, pdf.context.obj({ Subtype: 'FileAttachment', FS: { Type: 'Filespec', F: PDFString.of('a') } })),
  ],
  [
    'a program behind a button',
    (pdf) => addNote(pdf, pdf.context.obj({ Subtype: 'Link', A: { S: 'JavaScript', JS: PDFString.of('a') } })),
  ],
  [
    'a picture of a kind that cannot be cleaned',
    (pdf) => {
      const picture = pdf.context.stream('a', { Type: 'XObject', Subtype: 'Image', Filter: 'JPXDecode' });
      pdf.getPage(0).node.newXObject('Picture', pdf.context.register(picture));
    },
  ],
  [
    'a place to sign',
    (pdf) => {
      const field = pdf.context.register(pdf.context.obj({ FT: 'Sig', T: PDFString.of('a'), Kids: [] }));
      pdf.getForm().acroForm.addField(field);
    },
  ],
])('a PDF with %s stays here', async (_, draw) => {
  await expect(cleanPdf(await drawn(draw))).rejects.toThrow(REFUSALS.document);
});
