import { BaseSequencer, type TestSpecification } from 'vitest/node'

/** Tests that start whole programs come first: the short ones fill the gaps at the end. */
export default class LongestFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]) {
    const sorted = await super.sort(files)
    const isLong = ({ project }: TestSpecification) => Number(project.name === 'program')
    return sorted.sort((one, other) => isLong(other) - isLong(one))
  }
}
