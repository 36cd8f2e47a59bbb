import { expect, test } from 'vitest';
import { utf8 } from '../crypto/bytes.ts';
import { sanitiseFileName } from './file-names.ts';
import { judgeIncomingFile, type ReceivedFile } from './judge-file.ts';
import { sniffFileKind } from './sniff.ts';

const latin = (text: string) => Uint8Array.from(text, (character) => character.charCodeAt(0));
const PNG = latin('\x89PNG\r\n\x1a\n\0');
const PROGRAM = latin('MZ\x90\0');
const ZIP = latin('PK\x03\x04\0');
const PAGE = latin('<!doctype html><p>');
const TIFF = latin('II*\0\x08\0\0\0');
const DRAWING = latin(
  '<?xml version="1.0"?>\n<!-- a > b -->\n<!DOCTYPE svg>\n<svg xmlns="http://www.w3.org/2000/svg">',
);

test.each([
  ['RIFF\0\0\0\0WEBPVP8 ', 'webp'],
  ['RIFF\0\0\0\0WAVEfmt ', 'wav'],
  ['RIFF\0\0\0\0AVI LIST', 'unknown'],
  ['\0\0\0\x1cftypavif', 'avif'],
  ['\0\0\0\x1cftypmif1', 'heic'],
  ['\0\0\0\x1cftypisom', 'mp4'],
  ['\xff\xd8\xff\xe1', 'jpeg'],
  ['\xff\xfb\x90\x64\0', 'mp3'],
  ['\xff\xfea\0,\0b\0', 'unknown'], // a table saved as "Unicode text"
  ['\xca\xfe\xba\xbe', 'exe-mac'],
  ['L\0\0\0\x01\x14\x02\0', 'shortcut-windows'],
  ['\n\n%PDF-1.4\0', 'pdf'],
  ['', 'text'],
  [`${'x'.repeat(1023)}\xc3\xa9`, 'text'], // a letter across the end of what is looked at
  ['caf\xe9s', 'unknown'],
  ['<!-- no end <svg>', 'text'],
  ['<svgfont>', 'text'],
])('the content %j is %s', (content, kind) => expect(sniffFileKind(latin(content))).toBe(kind));

test.each([
  ['CON.txt', '_CON.txt', 'txt'],
  ['com10', 'com10', ''],
  ['  ..my   notes\u2028. ', 'my notes', ''],
  ['a/b\\c:d?.Tar.GZ', 'a_b_c_d_.Tar.GZ', 'gz'],
  ['invoice\u202egpj.exe', 'invoicegpj.exe', 'exe'],
  ['x.settingcontent-ms', 'x.settingcontent-ms', 'settingcontent-ms'],
  ['...', 'file.png', 'png'],
  [`${'n'.repeat(300)}.docx`, `${'n'.repeat(175)}.docx`, 'docx'],
  [`${'n'.repeat(174)}🙂🙂.docx`, `${'n'.repeat(174)}.docx`, 'docx'],
])('the name %j becomes %j', (given, name, ext) => {
  expect(sanitiseFileName(given, 'png')).toEqual({ name, ext, hadDirectionControls: given.includes('\u202e') });
});

const judge = (bytes: Uint8Array, envelopeName: string, declaredType: string, more: Partial<ReceivedFile> = {}) =>
  judgeIncomingFile({ bytes, envelopeName, declaredType, sender: 'Ann', ...more });

const ASK = 'Only save it if you asked Ann for it.';
const archive = 'An archive can hold programs. Only save it if you were expecting it.';

test.each([
  ['image/png', PNG, { tier: 'inline', save: 'quiet', preview: 'image', mime: 'image/png', family: 'Image' }],
  ['', PNG, { tier: 'save', save: 'quiet', preview: 'none', mime: 'application/octet-stream' }],
  ['video/x-matroska; a=b', latin('\x1a\x45\xdf\xa3'), { preview: 'video', mime: 'video/x-matroska', family: 'Video' }],
  ['audio/webm', latin('\x1a\x45\xdf\xa3'), { preview: 'audio', mime: 'audio/webm', family: 'Audio' }],
  ['application/json', utf8('{}'), { tier: 'inline', preview: 'text', mime: 'text/plain' }],
])('a file without suspicion, declared %j, is shown as what it is', (declared, bytes, decision) => {
  expect(judge(bytes, 'a', declared)).toMatchObject(decision);
});

test('an office file is a document, though it is a zip', () => {
  const type = 'application/vnd.openxmlformats-officedocument.wordprocessingml.document';
  expect(judge(ZIP, 'report.docx', type)).toMatchObject({ tier: 'save', save: 'quiet', family: 'Document' });
});

test.each([
  [
    'report.pdf',
    'application/pdf',
    PROGRAM,
    'Quendle won’t open or save this. It’s named like a PDF, but it’s really a Windows program. That’s a common way to hide an attack.',
  ],
  [
    'notes.txt',
    '',
    utf8('#!/bin/sh'),
    'Quendle won’t open or save this. It’s named like a file, but it’s really a script. That’s a common way to hide an attack.',
  ],
  [
    'invoice.settingcontent-ms',
    '',
    utf8('<PCSettings>'),
    'Quendle won’t save shortcuts. A shortcut runs something on your computer, and there’s nothing in it to read.',
  ],
])('%s is refused', (name, declared, bytes, message) => {
  expect(judge(bytes, name, declared)).toMatchObject({ tier: 'block', save: 'block', preview: 'none', message });
});

test.each([
  [
    'run.sh',
    '',
    utf8('#!/bin/sh'),
    'script',
    'Scripts can change or take over your computer. Only save this if you asked Ann for it.',
    `It’s a script. Scripts can change or take over your computer. ${ASK}`,
  ],
  [
    'report.docx',
    'image/png',
    ZIP,
    'mismatch',
    'This file says it’s a picture, but it’s really a document.',
    `This file says it’s a picture, but it’s really a document. ${archive}`,
  ],
  // whoever declared it is the only one who calls it a picture
  ['scan.tiff', 'image/tiff', TIFF, 'mismatch', 'This file says it’s a picture, but it’s really a file.', undefined],
  ['a.png', 'image/png', DRAWING, 'mismatch', 'This file says it’s a picture, but it’s really a file.', undefined],
  [
    'photo\u202egnp.png',
    'application/pdf',
    PNG,
    'direction-controls',
    'This file’s name had hidden characters that make it read differently. Quendle removed them. It’s a picture, not a PDF.',
    undefined,
  ],
])('%s, declared %j, brings a warning', (name, declared, bytes, reason, message, confirmation = message) => {
  const warning = { tier: 'warn', save: 'warn', preview: 'none', reason, message, confirmation };
  expect(judge(bytes, name, declared)).toMatchObject(warning);
});

test('a name that changed on its way says so, before the risk of the file itself', () => {
  const message = 'This file was sent as a.pdf, but the file inside is a.exe.';
  expect(judge(PROGRAM, 'a.exe', 'application/pdf', { messageName: 'a.pdf' })).toMatchObject({
    reason: 'name-changed',
    message,
    confirmation: `${message} Programs can take over your computer. ${ASK}`,
  });
});

test.each([
  ['a.html', 'text/html', PAGE, { preview: 'text', mime: 'text/plain' }],
  ['a.svg', 'image/svg+xml', DRAWING, { preview: 'image', mime: 'image/svg+xml' }],
  ['a.svg', 'text/xml', DRAWING, { preview: 'text', mime: 'text/plain' }],
  ['a.svg', '', DRAWING, { preview: 'none', mime: 'application/octet-stream' }],
])('%s, declared %j, could run code only outside, so it is shown all the same', (name, declared, bytes, shown) => {
  expect(judge(bytes, name, declared)).toMatchObject({ tier: 'warn', reason: 'web-page', ...shown });
});
