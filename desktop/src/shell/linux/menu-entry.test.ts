import { execFile } from 'node:child_process';
import { chmodSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { expect, onTestFinished, test } from 'vitest';
import { findCommand } from '../find-browser.mjs';
import { enterMenu, leaveMenuToPackage, menuEntry } from './menu-entry.ts';

const run = promisify(execFile);

function newFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'quendle-menu-'));
  onTestFinished(() => rmSync(folder, { recursive: true, maxRetries: 5 }));
  return folder;
}

test.each([
  ['/opt/Quendle/quendle', 'Exec=/opt/Quendle/quendle %u'],
  ['/home/ann/My Apps/quendle', 'Exec="/home/ann/My Apps/quendle" %u'],
  ['/srv/a$b/Q "x" \\y/quendle', 'Exec="/srv/a\\\\$b/Q \\\\"x\\\\" \\\\\\\\y/quendle" %u'],
])('the menu starts %s', (program, line) => {
  expect(menuEntry({ program, icon: '' })?.split('\n')).toContain(line);
});

test.runIf(findCommand('gio'))('the system hands a link to a program in a folder of any name', async () => {
  const top = newFolder();
  for (const name of ['My Apps', 'a$b "x" \\y', "it's `here` & there"]) {
    const program = join(top, name, 'quendle');
    const entry = join(top, 'quendle.desktop');
    mkdirSync(dirname(program));
    writeFileSync(program, `#!/bin/sh\nprintf %s "$1" > "$(dirname "$0")/told"\n`);
    chmodSync(program, 0o755);
    writeFileSync(entry, menuEntry({ program, icon: '' }) as string);
    await run('gio', ['launch', entry, 'quendle://join?x=1#abc']);
    await expect.poll(() => readFileSync(join(top, name, 'told'), 'utf8')).toBe('quendle://join?x=1#abc');
  }
});

test('a copy in a folder enters the menu, and a package takes its entry away', async () => {
  const file = join(newFolder(), 'applications', 'quendle.desktop');
  const copy = { folder: '/home/ann/Quendle', program: '/home/ann/Quendle/quendle', isPackage: false };
  const installed = { folder: '/opt/Quendle', program: '/opt/Quendle/quendle', isPackage: true };
  await enterMenu(copy, file);
  expect(readFileSync(file, 'utf8')).toContain('Icon=/home/ann/Quendle/resources/icon.png\n');
  await leaveMenuToPackage(installed, file);
  expect(() => readFileSync(file)).toThrow();

  // a change that the person made to the package's own entry stays
  const own = `${menuEntry({ program: installed.program, icon: 'mine' })}Keywords=mine;\n`;
  writeFileSync(file, own);
  await leaveMenuToPackage(installed, file);
  expect(readFileSync(file, 'utf8')).toBe(own);
  await expect(enterMenu({ ...copy, program: '/home/100%/quendle' }, file)).rejects.toThrow('No menu entry');
  expect(readFileSync(file, 'utf8')).toBe(own);
});
