import { execFileSync } from 'node:child_process';
import { createHash, generateKeyPairSync, X509Certificate } from 'node:crypto';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

export type Certificate = { readonly cert: string; readonly key: string };

const DAYS = 30;
const DAY = 24 * 60 * 60 * 1000;

/** The run's own loopback certificate, made by its first process. Processes started after that trust it. */
export function certificate(): Certificate {
  if (!process.env.QUENDLE_TEST_CERTIFICATE) {
    const folder = mkdtempSync(join(tmpdir(), 'quendle-certificate-'));
    process.once('exit', () => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));
    keptCertificate(folder);
    process.env.QUENDLE_TEST_CERTIFICATE = folder;
    process.env.NODE_EXTRA_CA_CERTS = join(folder, 'certificate.pem');
  }
  return keptCertificate(process.env.QUENDLE_TEST_CERTIFICATE);
}

/**
 * The certificate in a folder, made when there is none and renewed in its last days. A new one keeps the old key: the
 * engines that were told to trust that key go on doing so.
 */
export function keptCertificate(folder: string): Certificate {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const [certFile, keyFile] = [join(folder, 'certificate.pem'), join(folder, 'key.pem')];
  if (!existsSync(keyFile)) {
    const { privateKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' });
    writeFileSync(`${keyFile}.new`, privateKey.export({ type: 'pkcs8', format: 'pem' }), { mode: 0o600 });
    renameSync(`${keyFile}.new`, keyFile);
  }
  if (!existsSync(certFile) || daysLeft(certFile) < DAYS / 3) sign(keyFile, certFile);
  return { cert: readFileSync(certFile, 'utf8'), key: readFileSync(keyFile, 'utf8') };
}

/** Names a certificate's key as the engine's switch for trusted keys wants it: base64 SHA-256 of the SPKI. */
export function publicKeyHash(cert: string): string {
  const key = new X509Certificate(cert).publicKey.export({ type: 'spki', format: 'der' });
  return createHash('sha256').update(key).digest('base64');
}

function daysLeft(certFile: string): number {
  return (Date.parse(new X509Certificate(readFileSync(certFile)).validTo) - Date.now()) / DAY;
}

function sign(keyFile: string, certFile: string): void {
  const names = ['-subj', '/CN=localhost', '-addext', 'subjectAltName=DNS:localhost,IP:127.0.0.1'];
  const files = ['-key', keyFile, '-out', `${certFile}.new`];
  execFileSync('openssl', ['req', '-x509', '-new', '-days', `${DAYS}`, ...names, ...files], { stdio: 'pipe' });
  renameSync(`${certFile}.new`, certFile);
}
