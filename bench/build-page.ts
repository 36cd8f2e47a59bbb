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
  const pages: Record<string, string> = {};
  let styles = '';
  for (const result of [built].flat()) {
    for (const part of 'output' in result ? result.output : []) {
      const text = part.type === 'chunk' ? part.code : String(part.source);
      pages[`/j/${part.fileName}`] = text;
      if (part.fileName.endsWith('.css')) styles += text;
    }
  }
  pages['/j/'] =
    `<!doctype html><title>Bench</title><style>${styles}</style><script type="module" src="/j/bench.js"></script>`;
  return pages;
}
