// Makes the update server's folder from the packages of one version: node scripts/release.mjs <packages> <site>. After that
// sign-release.mjs signs it, on a computer where the server's keys are not.
import { execFileSync } from 'node:child_process';
import { readdirSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { runnerImport } from 'vite';
import { makeSite } from './package/site.mjs';

/** Everybody knows the other half of these. */
const TEST_KEYS =
  /8a88e3dd7409f195fd52db2d3cba5d72ca6709bf1d94121bf3748801b40f6f5c|8139770ea87d175f56a35466c34c7ecccb8d8a91b4ee37a25df60f5b8fc9b394/;
/** What a copy was told about updates lies in its executable as it was written. */
const SETTINGS = /"updates":\{"origin":"([^"]*)","keys":\[([^\]]*)\]\}/;

const [packages, site] = process.argv.slice(2);
if (!site) stop('Usage: node scripts/release.mjs <packages> <site>');
const { module } = await runnerImport(resolve(import.meta.dirname, '../lib/config/endpoints.ts'), {
  configFile: false,
});
// other addresses in that file are names, and nothing dials them
if (JSON.stringify(module.BUILT_IN_ENDPOINTS).includes('.invalid')) {
  stop('The servers in lib/config/endpoints.ts are still ones that nobody has.');
}
for (const name of readdirSync(packages).filter((each) => each.endsWith('.tar.gz'))) {
  const program = execFileSync('tar', ['-xzOf', join(packages, name), '--wildcards', '*/quendle'], {
    maxBuffer: 1024 ** 3,
  });
  const [, origin, keys] = SETTINGS.exec(program.toString('latin1')) ?? [];
  if (!keys || TEST_KEYS.test(keys)) stop(`${name} trusts ${keys ? 'the keys of tests' : 'nobody'}.`);
  if (new URL(origin).hostname.endsWith('.invalid')) stop(`${name} looks for updates where nobody is.`);
}
makeSite(packages, site);

function stop(sentence) {
  console.error(sentence);
  process.exit(1);
}
