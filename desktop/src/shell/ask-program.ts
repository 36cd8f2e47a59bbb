import { execFile } from 'node:child_process';

/** `code` is null for a program that did not run, or did not end by itself. */
export type ProgramAnswer = { readonly code: number | null; readonly output: string };

/** The program may wait for the person to allow something. */
const LONGEST_ANSWER_MS = 120_000;

/** Runs a program of the system without a shell. What is secret goes in as its input: others can read its arguments. */
export function askProgram(command: string, args: readonly string[], input = ''): Promise<ProgramAnswer> {
  return new Promise((resolve) => {
    const child = execFile(command, args, { timeout: LONGEST_ANSWER_MS, windowsHide: true }, (_error, output) => {
      resolve({ code: child.exitCode, output });
    });
    child.stdin?.on('error', () => {}); // the program has ended without reading everything, and its code tells why
    child.stdin?.end(input);
  });
}
