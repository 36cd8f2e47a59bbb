// Runs a TypeScript program of this repository without building it: node scripts/run-ts.mjs <file> [arguments]
import { resolve } from 'node:path';
import { runnerImport } from 'vite';

const [file, ...rest] = process.argv.slice(2);
if (!file) {
  console.error('Usage: node scripts/run-ts.mjs <file> [arguments]');
  process.exit(1);
}
process.argv = [process.argv[0], resolve(file), ...rest];
await runnerImport(resolve(file), { configFile: false });
