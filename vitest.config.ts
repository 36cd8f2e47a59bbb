import { execSync } from 'node:child_process';
import { playwright } from '@vitest/browser-playwright';
import { defineConfig } from 'vitest/config';
import type { TestModule } from 'vitest/node';

const args = [
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-sync',
  '--use-fake-ui-for-media-stream',
  '--use-fake-device-for-media-stream',
];
const executablePath = process.env.CHROMIUM ?? execSync('command -v chromium').toString().trim();
const provider = playwright({ launchOptions: { executablePath, args } });
const onTestRunEnd = (modules: readonly TestModule[]) => {
  // the closing line that CI counts
  const states = modules.flatMap((module) => [...module.children.allTests()].map((test) => test.result().state));
  const count = (state: string) => states.filter((each) => each === state).length;
  console.log(`\n${count('passed')} passed, ${count('failed')} failed, ${count('skipped')} skipped`);
};
const browser = {
  enabled: true,
  headless: true,
  screenshotFailures: false,
  provider,
  instances: [{ browser: 'chromium' as const }],
};
const node = { name: 'node', include: ['**/*.test.ts'], setupFiles: ['fake-indexeddb/auto', 'testing/node.ts'] };
const projects = [
  { test: node },
  { optimizeDeps: { force: true }, test: { name: 'page', include: ['**/*.page.{ts,tsx}'], browser } },
];
export default defineConfig({
  test: { globalSetup: ['testing/services.ts'], reporters: ['default', { onTestRunEnd }], projects },
});
