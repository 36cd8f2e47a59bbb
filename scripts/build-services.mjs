// Bundles the local servers into a folder: node scripts/build-services.mjs <folder>. One file with all that it imports starts
// twice as fast as the sources would, and needs no packages.
import { build } from 'vite';

const [outDir] = process.argv.slice(2);
await build({
  configFile: false,
  logLevel: 'warn',
  ssr: { noExternal: true },
  build: {
    ssr: true,
    rolldownOptions: {
      input: ['testing/local-services.ts', 'testing/wirrel-node.ts', 'testing/device-link-engine.js'],
    },
    outDir,
    emptyOutDir: true,
    target: 'node20',
  },
});
