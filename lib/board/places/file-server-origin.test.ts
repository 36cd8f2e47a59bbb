import { expect, test } from 'vitest';
import { fileServerOrigin } from './file-server-origin.ts';

test('a file server is an origin on https, however it is written', () => {
  expect(fileServerOrigin(' HTTPS://Files.Example:443 ')).toBe('https://files.example/');
  expect(fileServerOrigin('https://files.example:8443/')).toBe('https://files.example:8443/');
  for (const other of [
    'files.example',
    'http://files.example/',
    'https://files.example/up',
    'https://files.example/?a',
    'https://files.example/#a',
    'https://ann@files.example/',
    'https://',
    null,
  ]) {
    expect(fileServerOrigin(other), String(other)).toBeNull();
  }
});
