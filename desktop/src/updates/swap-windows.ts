import { rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { Helper } from '../shell/shell.ts';
import { POWERSHELL, windowsProgram } from '../windows-program.ts';

/**
 * Windows moves no folder whose program runs, so this does it afterwards. Scanners and parts of the engine may hold files for a
 * moment longer.
 */
export const SWAP = `param([int]$WaitPid, [string]$Target, [string]$Staged, [string]$Backup)
$ErrorActionPreference = 'Stop'
$program = Join-Path $Target 'Quendle.exe'
try { Wait-Process -Id $WaitPid -Timeout 120 } catch { }
$moved = $false
for ($tries = 0; $tries -lt 60 -and -not $moved; $tries++) {
  try {
    [System.IO.Directory]::Move($Target, $Backup)
    $moved = $true
  } catch { Start-Sleep -Milliseconds 500 }
}
if (-not $moved) {
  Start-Process -FilePath $program
  exit 1
}
try {
  [System.IO.Directory]::Move($Staged, $Target)
} catch {
  [System.IO.Directory]::Move($Backup, $Target)
  Start-Process -FilePath $program
  exit 1
}
Start-Process -FilePath $program
`;

export const backupOf = (installed: string) => `${installed}.previous`;

/** Writes the script, and gives what starts it. `program` is the update's executable, where it was unpacked. */
export async function prepareSwap(installed: string, program: string, updatesFolder: string): Promise<Helper> {
  const script = join(updatesFolder, 'swap.ps1');
  const backup = backupOf(installed);
  await rm(backup, { recursive: true, force: true });
  await writeFile(script, SWAP);
  const how = ['-NoProfile', '-NonInteractive', '-WindowStyle', 'Hidden', '-ExecutionPolicy', 'Bypass'];
  const paths = ['-Target', installed, '-Staged', dirname(program), '-Backup', backup];
  const args = [...how, '-File', script, '-WaitPid', String(process.pid), ...paths];
  return { helper: windowsProgram(POWERSHELL), args };
}
