/*
 * Takes the Debian package through its whole life on a system where the test has root rights of
 * its own: install, open links, upgrade under a running window, purge. Two packages with
 * successive versions are built first, and the files on the system are listed before anything is
 * installed. That list is the measure at the end, when the same search has to give the same result
 * while the person's profile remains.
 */
import { mkdtemp, readdir, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, inject, onTestFinished, test } from 'vitest';
import { makeHome, personAtWindow } from '../../testing/installed-program.ts';
import { canHaveOwnRoot, startOwnRoot } from '../../testing/own-root.ts';
import { makePackage } from '../../testing/release.ts';

/** Everything of the program that lies on the system, outside of people's own folders. */
const OF_THE_PROGRAM = "find /opt /usr /etc /var/lib -xdev -iname '*quendle*'";

// Where such a root cannot be had, the test is skipped and does not fail.
test.runIf(canHaveOwnRoot())(
  'the Debian package opens links, goes on while it is upgraded, and leaves nothing but what is the person’s own',
  async () => {
    const folder = await mkdtemp(join(tmpdir(), 'quendle-debian-'));
    onTestFinished(() => rm(folder, { recursive: true, force: true, maxRetries: 5 }));
    const older = await makePackage('debian', '0.1.207', folder, '');
    const newer = await makePackage('debian', '0.1.208', folder, '');
    const { profile, env } = await makeHome(join(folder, 'ann'), inject('relay'));
    const root = await startOwnRoot(folder);
    onTestFinished(root.end);
    const before = await root.run(OF_THE_PROGRAM);
    const install = (file: string) => root.run(`apt-get install -y --no-install-recommends ${file}`);
    const variables = Object.entries(env).map(([name, value]) => `export ${name}='${value}'`);
    // Runs a command with the variables of Ann's home. The values stand between single quotes, so
    // none may contain one.
    const asAnn = (command: string) => root.run(`${variables.join('\n')}\n${command}`);

    await install(older);
    // as the menu does, and with an invitation that other users may not read
    await asAnn("setsid quendle 'quendle://join?x=1#abcdef' > /dev/null 2>&1 &");
    const ann = await personAtWindow(profile);
    await ann.sees('Untitled room did not open');
    // Command lines of running processes can be read by other users. The check comes after the
    // window has reacted to the link, when the program has surely received it.
    expect(await root.run('cat /proc/[0-9]*/cmdline')).not.toContain('#abcdef');
    await ann.clicks('Go back to your rooms');

    // a click on a link anywhere
    expect(await asAnn('xdg-mime query default x-scheme-handler/quendle')).toBe('invalid.quendle.quendle.desktop');
    await asAnn("xdg-open 'quendle://join?x=1#abcdef'");
    await ann.sees('Untitled room did not open');
    await ann.clicks('Go back to your rooms');

    // The window stays open during the upgrade. Signing in afterwards shows that it still works
    // once the files of the older version have been replaced.
    await install(newer);
    await ann.clicks('Sign in');
    await ann.sees('Paste private key');
    const state = () => ann.evaluate('quendleDesktop.updateState()');
    await expect.poll(state).toEqual({ phase: 'ready', version: '0.1.208' });

    await root.run('apt-get purge -y quendle');
    expect(await root.run(OF_THE_PROGRAM)).toBe(before);
    expect(await readdir(profile)).toContain('engine');
  },
);
