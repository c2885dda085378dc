const NUMBER = '(0|[1-9]\\d*)'
const VERSION = new RegExp(`^${NUMBER}\\.${NUMBER}\\.${NUMBER}(?:-(alpha|beta|rc)\\.([1-9]\\d*))?$`)
const LONGEST_VERSION = 20

/** From lowest to highest. */
const STAGES = ['alpha', 'beta', 'rc', 'stable']

const LAST_VERSION_OF_ONE_CHANNEL = '1.5.4'
const LOWEST_TEST_BASE = '1.5.5'

export type ReleaseEnvironment = 'prod' | 'test'
export type UpdateChannel = 'production' | 'test'

interface ParsedVersion {
  /** digits as written: numbers of any length compare exactly */
  numbers: string[]
  stage: string
  preRelease: string
}

export function isValidVersion(version: unknown): version is string {
  return typeof version === 'string' && version.length <= LONGEST_VERSION && VERSION.test(version)
}

/** Gives -1, 0 or 1 as the first version is lower than, equal to or higher than the second. */
export function compareVersions(a: string, b: string): -1 | 0 | 1 {
  const [left, right] = [parseVersion(a), parseVersion(b)]
  const differences = [
    ...left.numbers.map((digits, index) => compareDigits(digits, right.numbers[index] ?? '')),
    Math.sign(STAGES.indexOf(left.stage) - STAGES.indexOf(right.stage)),
    compareDigits(left.preRelease, right.preRelease),
  ]
  return (differences.find((difference) => difference !== 0) ?? 0) as -1 | 0 | 1
}

/** The channel on which a running version looks for updates. */
export function getUpdateChannel(version: string, env: string): UpdateChannel {
  validateEnv(env)
  const { stage } = parseVersion(version)
  const isOld = stage === 'stable' && compareVersions(version, LAST_VERSION_OF_ONE_CHANNEL) <= 0
  return isOld || env === 'prod' ? 'production' : 'test'
}

/** Gives the version back when a release of the environment may carry it, and fails otherwise. */
export function validateReleaseVersion(version: string, env: string): string {
  validateEnv(env)
  const { stage, numbers } = parseVersion(version)
  if (env === 'prod') {
    if (stage !== 'stable') throw new Error('prod 发布仅允许纯稳定版本号')
    return version
  }
  if (stage === 'stable')
    throw new Error('test 发布必须显式指定 alpha.N / beta.N / rc.N 预发布号（RELEASE_VERSION）')
  if (compareVersions(numbers.join('.'), LOWEST_TEST_BASE) < 0)
    throw new Error('self_print test 发布主版本必须 >= 1.5.5')
  return version
}

function validateEnv(env: string): asserts env is ReleaseEnvironment {
  if (env !== 'prod' && env !== 'test') throw new Error(`非法环境: ${env}，仅支持 prod / test`)
}

function parseVersion(version: string): ParsedVersion {
  const parts = isValidVersion(version) && VERSION.exec(version)
  if (!parts) throw new Error(`非法版本号: ${version}`)
  const [, major = '', minor = '', patch = '', stage = 'stable', preRelease = ''] = parts
  return { numbers: [major, minor, patch], stage, preRelease }
}

/** Without leading zeros the longer number is the larger one. */
function compareDigits(a: string, b: string): number {
  if (a.length !== b.length) return a.length < b.length ? -1 : 1
  return a === b ? 0 : a < b ? -1 : 1
}
