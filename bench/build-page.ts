import { resolve } from 'node:path';
import { build } from 'vite';

/** A document that runs a file of this folder, and its scripts, by path. */
export async function buildPage(file: string): Promise<Record<string, string>> {
  const built = await build({
    configFile: false,
    logLevel: 'warn',
    publicDir: false,
    base: '/j/',
    build: {
      write: false,
      rolldownOptions: {
        input: resolve(import.meta.dirname, file),
        output: { entryFileNames: 'bench.js' },
      },
    },
  });
  const pages: Record<string, string> = {
    '/j/': '<title>Bench</title><script type="module" src="/j/bench.js"></script>',
  };
  for (const result of [built].flat()) {
    for (const part of 'output' in result ? result.output : []) {
      pages[`/j/${part.fileName}`] = part.type === 'chunk' ? part.code : String(part.source);
    }
  }
  return pages;
}
