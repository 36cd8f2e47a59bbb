/*
 * Checks the sentences that problemsOfHost gives for hosts in different states. A made-up fetch
 * serves pages from a table by path, so no request leaves the computer.
 */
import { expect, test } from 'vitest';
import { problemsOfHost } from './tried-host.ts';

/**
 * A page counts as the program's own when it names a file under /j/assets/.
 */
const PAGE = '<script src="/j/assets/gate.js"></script>';
const UPLOADED = { '/j/': PAGE, '/j/plosket/': PAGE, '/n/weekly.html': PAGE };
const NOT_READ = 'answers /j/endpoints.json with something else, such as a web page: nobody can open a room there';

test.each([
  ['shows what was uploaded', UPLOADED, undefined, []],
  ['names its own host', { ...UPLOADED, '/j/endpoints.json': '{ "host": "chat.example.org" }' }, undefined, []],
  [
    'got no page for weekly meetings',
    { '/j/': PAGE, '/j/plosket/': PAGE },
    undefined,
    ['does not show Quendle at /n/weekly.html'],
  ],
  ['answers with a web page whatever is missing', UPLOADED, '<h1>Welcome</h1>', [NOT_READ]],
])('of a host that %s, the tool says so', async (_, files: Readonly<Record<string, string>>, otherwise, problems) => {
  const load: typeof fetch = async (url) => {
    // Without a fallback text a missing path gives 404, which is no problem for endpoints.json.
    // With one it gives 200 and a web page, which cannot be read as endpoints.
    const text = files[new URL(String(url)).pathname] ?? otherwise;
    return new Response(text ?? 'Not found', { status: text === undefined ? 404 : 200 });
  };
  expect(await problemsOfHost('chat.example.org', load)).toEqual(problems);
});

test('a host that this computer cannot reach is named as such', async () => {
  const away = () => Promise.reject(new TypeError('fetch failed'));
  expect(await problemsOfHost('chat.example.org', away)).toEqual(['could not be reached over https']);
});
