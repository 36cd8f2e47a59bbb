import { playwright } from '@vitest/browser-playwright';
import { defineConfig } from 'vitest/config';
import { findBrowser } from './desktop/src/shell/find-browser.mjs';
import { closingLine } from './testing/closing-line.ts';
import { HANGS_AFTER_MS, PATIENCE_MS } from './testing/patience.ts';

const executablePath = findBrowser();
const args = [
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-sync',
  '--use-fake-ui-for-media-stream',
  '--use-fake-device-for-media-stream',
  // calls within one page need no network then
  '--allow-loopback-in-peer-connection',
];

/** The engine, windows and sound of a busy machine sometimes fail for a moment: the report names whatever took a second try. */
const withEngine = { retry: 1 };

const patient = {
  testTimeout: HANGS_AFTER_MS,
  hookTimeout: HANGS_AFTER_MS,
  expect: { poll: { timeout: PATIENCE_MS } },
};
/** Tests that start the program or its engine, or talk to the system that they run on. */
const withPrograms = ['tests/**/*.test.ts', 'desktop/src/shell/**/*.test.ts'];

/** Tests that make packages and install them: they need minutes, binutils and some of them root. */
const withPackages = ['tests/packages/**/*.test.ts'];

/** Rules and models, in Node. */
const node = {
  ...patient,
  name: 'node',
  include: ['**/*.test.ts'],
  exclude: ['**/node_modules/**', ...withPrograms],
  setupFiles: ['fake-indexeddb/auto', 'testing/node.ts'],
};

/** What needs a document, in the real engine. */
const page = {
  ...patient,
  ...withEngine,
  name: 'page',
  include: ['**/*.page.{ts,tsx}'],
  browser: {
    enabled: true,
    headless: true,
    screenshotFailures: false,
    connectTimeout: HANGS_AFTER_MS,
    provider: playwright({
      launchOptions: { args, timeout: HANGS_AFTER_MS, ...(executablePath && { executablePath }) },
    }),
    instances: [{ browser: 'chromium' as const }],
  },
};

/** The program as a person uses it. These start after the others, which would slow them down. */
const program = {
  ...patient,
  ...withEngine,
  name: 'program',
  include: withPrograms,
  exclude: withPackages,
  setupFiles: ['testing/node.ts', 'testing/second-try.ts'],
  maxWorkers: '50%',
  sequence: { groupOrder: 1 },
};

/** `npm run test:packages` */
const packages = {
  ...patient,
  name: 'packages',
  include: withPackages,
  setupFiles: ['testing/node.ts'],
  // each of them builds the program anew
  fileParallelism: false,
};

export default defineConfig({
  test: {
    globalSetup: ['testing/services.ts'],
    teardownTimeout: HANGS_AFTER_MS,
    reporters: ['default', closingLine],
    projects: [
      { test: node },
      // packages load as they are: preparing one that is found late would reload the page in the middle. One without
      // ES modules needs its name in `include`
      { optimizeDeps: { noDiscovery: true }, test: page },
      { test: program },
      { test: packages },
    ],
  },
});
