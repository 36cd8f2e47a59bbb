import { POWERSHELL, windowsProgram } from '../../windows-program.ts';
import { askProgram } from '../ask-program.ts';
import type { KeyStorage } from '../shell.ts';

/** Bytes go in and come out as base64. Only the person's own account on this computer opens what it has sealed. */
const script = (what: 'Protect' | 'Unprotect') => `$ErrorActionPreference = 'Stop'
Add-Type -AssemblyName System.Security
$data = [Convert]::FromBase64String([Console]::In.ReadToEnd())
$result = [Security.Cryptography.ProtectedData]::${what}($data, $null, 'CurrentUser')
[Console]::Out.Write([Convert]::ToBase64String($result))`;

/** Windows seals by itself, and keeps the key. */
export function createDataProtection(ask = askProgram): KeyStorage {
  async function run(what: 'Protect' | 'Unprotect', data: Uint8Array): Promise<Buffer> {
    const args = ['-NoProfile', '-NonInteractive', '-Command', script(what)];
    const { code, output } = await ask(windowsProgram(POWERSHELL), args, Buffer.from(data).toString('base64'));
    if (code !== 0 || !output) throw new Error('Windows did not answer for its storage of secrets');
    return Buffer.from(output, 'base64');
  }

  const seal = async (text: string) => new Uint8Array(await run('Protect', Buffer.from(text)));

  return {
    available: () =>
      seal('?').then(
        () => true,
        () => false,
      ),
    seal,
    unseal: async (data) => (await run('Unprotect', data)).toString(),
  };
}
