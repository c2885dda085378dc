import type { Reporter, TestModule } from 'vitest/node'

/** Ends the run with one line that counts the tests. */
export default class ClosingLine implements Reporter {
  onTestRunEnd(modules: readonly TestModule[]) {
    const states = modules.flatMap((module) =>
      [...module.children.allTests()].map((test) => test.result().state),
    )
    const count = (state: string) => states.filter((found) => found === state).length
    process.on('exit', () => console.log(`${count('passed')} passed, ${count('failed')} failed`))
  }
}
