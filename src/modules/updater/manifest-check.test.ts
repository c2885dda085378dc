import { expect, test } from 'vitest'
import { silence } from '../test-tools/silence'
import { newChecker } from './test-tools'

const nowhere = { url: 'http://127.0.0.1:1' }
const { checker } = newChecker(nowhere)
const release = { version: '1.6.0', packages: { cold: { url: 'http://x/y.exe' } }, more: [1] }

test('a suitable release is kept whole, and named after the channel', () => {
  const kept = checker._validateManifest(release)
  expect(kept).toEqual({ ...release, channel: 'production' })
  expect(checker._validateManifest(kept)).toEqual(kept)
})

test.each<[string, unknown]>([
  ['更新清单缺失或格式错误', null],
  ['更新清单缺失或格式错误', [release]],
  ['非法版本号: undefined', { ...release, version: undefined }],
  ['非法版本号: 1.6', { ...release, version: '1.6', channel: 'test' }],
  ['prod 发布仅允许纯稳定版本号', { ...release, version: '1.6.0-beta.1' }],
  ['更新清单不匹配: channel', { ...release, channel: 'test', platform: 'linux' }],
  ['更新清单不匹配: project_id', { ...release, project_id: 'other', arch: 'other' }],
  ['更新清单不匹配: platform', { ...release, platform: null }],
  ['更新清单不匹配: arch', { ...release, version: '1.5.6', arch: 'other' }],
  ['目标版本必须高于当前版本', { ...release, version: '1.5.6', minRequiredVersion: 'x' }],
  ['目标版本必须高于当前版本', { ...release, version: '1.5.5' }],
  ['更新清单最低版本格式错误', { ...release, minRequiredVersion: '1.5' }],
  [
    '当前版本低于最低更新要求',
    { ...release, minRequiredVersion: '1.5.0', min_required_version: '1.5.7' },
  ],
  ['仅支持全量更新（cold）', { version: '1.6.0', updateType: 'hot', packages: {} }],
])('%s: %j', (text, manifest) => {
  expect(() => checker._validateManifest(manifest)).toThrow(new Error(text))
})

test.each([
  { minRequiredVersion: null, min_required_version: '' },
  {
    minRequiredVersion: '1.5.6',
    platform: 'windows',
    arch: process.arch,
    project_id: 'self_print',
  },
  { packages: undefined, updateType: 'cold' },
])('%j is no obstacle', (fields) => {
  expect(checker._validateManifest({ ...release, ...fields })).toMatchObject(fields)
})

test.each([
  ['1.5.6', 'prod', 'production', '1.6.0'],
  ['1.5.6', 'test', 'test', '1.6.0-beta.1'],
  // The last version that knew one channel only.
  ['1.5.4', 'test', 'production', '1.6.0'],
] as const)(
  '%s in %s is offered the releases of %s',
  (currentVersion, appEnv, channel, version) => {
    const { checker } = newChecker(nowhere, { currentVersion, appEnv })
    expect(checker._validateManifest({ ...release, version })).toMatchObject({ channel })
  },
)

test('a version that does not parse is never updated', () => {
  silence()
  const { checker } = newChecker(nowhere, { currentVersion: 'dev' })
  expect(checker.channel).toBe('production')
  expect(() => checker._validateManifest(release)).toThrow('非法版本号: dev')
})
