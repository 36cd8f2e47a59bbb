import { startHomeServer } from '../testing/home-server.ts';
import { startTestShell, TEST_ORIGIN } from '../testing/test-shell.ts';
import { certificate, publicKeyHash } from '../testing/tls.ts';
import { buildPage } from './build-page.ts';

/** Milliseconds. */
export type CustodyTime = { readonly change: number; readonly bare: number };

/** One change to the keys of somebody who is in so many private groups, until their witness has confirmed it. */
export async function timeCustody(groups: number, runs: number): Promise<readonly CustodyTime[]> {
  const home = await startHomeServer();
  const program = await startTestShell({
    pages: await buildPage('custody.browser.ts'),
    trustedCertificate: publicKeyHash(certificate().cert),
    grantLocalNetwork: true,
  });
  const run = <T>(name: string, ...given: readonly unknown[]) =>
    program.evaluate<T>(`${name}(${given.map((each) => JSON.stringify(each)).join()})`);
  try {
    await program.main.load(`${TEST_ORIGIN}/j/`);
    home.keep(await run<string>('enrol', home.pairingCode(), home.url));
    await run('keepGroups', groups);
    const times: CustodyTime[] = [];
    for (let time = 0; time < runs; time++) times.push(await run('timeChange'));
    return times;
  } finally {
    await program.close();
    await home.close();
  }
}
