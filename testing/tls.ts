import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';

const make = () => {
  const file = `${mkdtempSync(`${tmpdir()}/quendle-tls-`)}/cert.pem`;
  const request =
    'req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -days 30 -subj /CN=localhost -addext subjectAltName=DNS:localhost,IP:127.0.0.1';
  execFileSync('openssl', [...request.split(' '), '-keyout', `${file}.key`, '-out', file], { stdio: 'ignore' });
  process.env.NODE_EXTRA_CA_CERTS = file; // the test workers start later and trust it
  return file;
};
/** The run's own loopback certificate, made by its first process. */
export const certificate = () => {
  process.env.QUENDLE_TEST_CERT ??= make();
  return {
    cert: readFileSync(process.env.QUENDLE_TEST_CERT),
    key: readFileSync(`${process.env.QUENDLE_TEST_CERT}.key`),
  };
};
