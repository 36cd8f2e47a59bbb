// Signs what release.mjs has made, on a computer where the server's keys are not, and needs nothing but Node and gpg:
// node scripts/sign-release.mjs <site> <private key>. Such a key comes from `openssl genpkey -algorithm ed25519`.
import { execFileSync } from 'node:child_process';
import { createPrivateKey, createPublicKey, sign } from 'node:crypto';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

const [site, keyFile] = process.argv.slice(2);
if (!keyFile) {
  console.error('Usage: node scripts/sign-release.mjs <site> <private key>');
  process.exit(1);
}
const key = createPrivateKey(readFileSync(keyFile));
const manifest = join(site, 'downloads/release.json');
// what every copy of the program checks
const head = Buffer.from('quendle/v1/update-manifest\ndownloads/release.json\n');
const signature = sign(null, Buffer.concat([head, readFileSync(manifest)]), key);
writeFileSync(`${manifest}.sig`, `${signature.toString('base64')}\n`);
const { x } = createPublicKey(key).export({ format: 'jwk' });
console.log(`Signed by ${Buffer.from(x, 'base64url').toString('hex')}`);

// with the person's own gpg key: apt installs as root whatever that one signs
const apt = join(site, 'apt');
if (existsSync(join(apt, 'Release'))) {
  execFileSync('gpg', ['--yes', '--clearsign', '-o', 'InRelease', 'Release'], { cwd: apt, stdio: 'inherit' });
}
