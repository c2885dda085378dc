import type { Reporter, TestModule } from 'vitest/node'

/** Ends the run with one line that counts the tests. */
export default class ClosingLine implements Reporter {
  onTestRunEnd(modules: readonly TestModule[], errors: readonly unknown[]) {
    const failures = modules.map((module) => {
      const failed = [...module.children.allTests('failed')].length
      // A file that does not load has no tests that could fail.
      return failed || Number(module.state() === 'failed')
    })
    const passed = modules.flatMap((module) => [...module.children.allTests('passed')]).length
    const failed = failures.reduce((sum, count) => sum + count, errors.length)
    process.on('exit', () => console.log(`${passed} passed, ${failed} failed`))
  }
}
