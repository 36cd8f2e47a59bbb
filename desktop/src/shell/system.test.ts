import { expect, test } from 'vitest';
import { createMacos } from './macos/macos.ts';
import type { startDetached } from './start-detached.ts';
import { createWindows } from './windows/windows.ts';

const LINK = 'https://example.org/a?b=1&calc.exe';
const SENTENCE = 'Chromium is "not" installed; $(calc)';

function recorder() {
  const started: [string, readonly string[]][] = [];
  const start: typeof startDetached = async (command, args) => {
    started.push([command, args]);
    return true;
  };
  return { started, start };
}

test('Windows opens an address, and links with this program, without a shell in between', async () => {
  const { started, start } = recorder();
  const program = 'C:\\My Apps\\Quendle\\Quendle.exe';
  const system = createWindows({ folder: 'C:\\My Apps\\Quendle', program, isPackage: false }, start);
  expect(await system.openOutside(LINK)).toBe(true);
  expect(await system.openOutside('calc.exe')).toBe(false);
  await system.claimScheme('quendle');
  await system.sayFailure(SENTENCE);
  expect(started.map(([command]) => command.split('\\').at(-1))).toEqual([
    'rundll32.exe',
    'reg.exe',
    'reg.exe',
    'reg.exe',
    'powershell.exe',
  ]);
  expect(started[0]?.[1]).toEqual(['url.dll,FileProtocolHandler', LINK]);
  expect(started[3]?.[1]).toContain(`"${program}" "%1"`);
  expect(started[4]?.[1].join()).not.toContain('calc');
});

test('macOS gets an address and a sentence as arguments of their own', async () => {
  const { started, start } = recorder();
  const system = createMacos(start);
  expect(await system.openOutside(LINK)).toBe(true);
  await system.sayFailure(SENTENCE);
  expect(started.map(([, args]) => args.at(-1))).toEqual([LINK, SENTENCE]);
});
