import { win32 } from 'node:path';

/** The path of a program that belongs to Windows, wherever that lies. */
export const windowsProgram = (name: string, env = process.env): string =>
  win32.join(env.SystemRoot || 'C:\\Windows', 'System32', name);

export const POWERSHELL = 'WindowsPowerShell\\v1.0\\powershell.exe';
