/** One line on standard error: what failed, and why. */
export function logFailure(what: string, error: unknown): void {
  console.error(`${what}:`, error instanceof Error ? error.message : 'Unknown error');
}
