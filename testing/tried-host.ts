import { readEndpoints } from '../lib/config/read-endpoints.ts';
import { parseJson } from '../lib/parse-json.ts';

/** Where links lead. */
const PAGES = ['/j/', '/j/plosket/', '/n/weekly.html'];
/** Each page of the program names a file from there. */
const OWN_FILES = '"/j/assets/';
const SERVERS = '/j/endpoints.json';
const NOT_FOUND = 404;

/** What keeps people from opening a group's links at its host, in sentences. */
export async function problemsOfHost(host: string, load: typeof fetch): Promise<readonly string[]> {
  const read = async (path: string) => {
    const answer = await load(`https://${host}${path}`);
    return { status: answer.status, text: await answer.text() };
  };
  try {
    const pages = await Promise.all(PAGES.map(async (path) => ({ path, ...(await read(path)) })));
    const missing = pages.filter(({ status, text }) => status !== 200 || !text.includes(OWN_FILES));
    const servers = await read(SERVERS);
    // without that file the pages use the built-in servers
    const isReadable = servers.status === NOT_FOUND || readEndpoints(parseJson(servers.text)) !== null;
    return [
      ...missing.map(({ path }) => `does not show Quendle at ${path}`),
      ...(isReadable
        ? []
        : [`answers ${SERVERS} with something else, such as a web page: nobody can open a room there`]),
    ];
  } catch {
    return ['could not be reached over https'];
  }
}
