import type { Reporter, TestModule } from 'vitest/node';

/** Ends the run's output with `N passed, N failed, N skipped`. What fails outside of a test counts as failed too. */
export const closingLine: Reporter = {
  onTestRunEnd(modules, unhandledErrors) {
    const states = modules.flatMap((module) => [...module.children.allTests()].map((test) => test.result().state));
    const count = (state: string) => states.filter((each) => each === state).length;
    const failed = count('failed') + modules.flatMap(errorsOutsideOfTests).length + unhandledErrors.length;
    console.log(`\n${count('passed')} passed, ${failed} failed, ${count('skipped')} skipped`);
  },
};

/** A file that does not load, or a hook that throws: its tests never ran. */
function errorsOutsideOfTests(module: TestModule) {
  return [...module.errors(), ...[...module.children.allSuites()].flatMap((suite) => suite.errors())];
}
