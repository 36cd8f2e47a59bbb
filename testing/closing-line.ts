import type { Reporter, TestCase, TestModule } from 'vitest/node';

/**
 * Ends the run's output with `N passed, N failed, N skipped`. What fails outside of a test counts as failed too. Above it stands which
 * tests took a second try, and why: each of them hides a fault of the program or of the test.
 */
export const closingLine: Reporter = {
  onTestRunEnd(modules, unhandledErrors) {
    const tests = modules.flatMap((module) => [...module.children.allTests()]);
    for (const test of tests) if (test.diagnostic()?.flaky) console.log(whyAgain(test));
    const count = (state: string) => tests.filter((test) => test.result().state === state).length;
    const failed = count('failed') + modules.flatMap(errorsOutsideOfTests).length + unhandledErrors.length;
    console.log(`\n${count('passed')} passed, ${failed} failed, ${count('skipped')} skipped`);
  },
};

function whyAgain(test: TestCase): string {
  const [error] = test.result().errors ?? [];
  const place = error?.stacks?.find(({ file }) => file.endsWith(test.module.relativeModuleId));
  return `\nSecond try: ${test.module.relativeModuleId}:${place?.line ?? '?'} > ${test.name}\n${error?.message}`;
}

/** A file that does not load, or a hook that throws: its tests never ran. */
function errorsOutsideOfTests(module: TestModule) {
  return [...module.errors(), ...[...module.children.allSuites()].flatMap((suite) => suite.errors())];
}
