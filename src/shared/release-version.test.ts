import { expect, test } from 'vitest'
import {
  compareVersions,
  getUpdateChannel,
  isValidVersion,
  validateReleaseVersion,
} from './release-version'

test('versions are ordered by number, then stage, then pre-release', () => {
  const ascending = [
    '1.5.9',
    '1.5.10',
    '1.6.0-alpha.2',
    '1.6.0-beta.1',
    '1.6.0-rc.9',
    '1.6.0-rc.10',
    '1.6.0',
    '9.9.9',
    '10.0.0',
    '10.0.9007199254740992',
    '10.0.9007199254740993',
  ].filter(isValidVersion)
  for (const [index, version] of ascending.entries()) {
    expect(ascending.map((other) => compareVersions(version, other))).toEqual(
      ascending.map((_, otherIndex) => Math.sign(index - otherIndex)),
    )
  }
})

test('anything else is no version', () => {
  const refused = [
    ...['01.5.0', '1.5', '1.5.0-beta', '1.5.0-beta.0', '1.5.0-RC.1', 'v1.5.0', '1.5.0+build'],
    ...['1.5.0\n', ' 1.5.0', '1234567.1234567.12345', '', 1.5, null, undefined],
  ]
  expect(refused.filter(isValidVersion)).toEqual([])
  expect(() => compareVersions('1.5.0', 'v2')).toThrow('非法版本号: v2')
})

test.each([
  ['1.5.4', 'test', 'production'],
  ['1.5.5', 'test', 'test'],
  ['1.5.4-beta.1', 'test', 'test'],
  ['1.6.0-rc.1', 'prod', 'production'],
])('the channel of %s in %s is %s', (version, env, channel) => {
  expect(getUpdateChannel(version, env)).toBe(channel)
})

test.each([
  ['1.6.0', 'prod', undefined],
  ['1.5.5-alpha.1', 'test', undefined],
  ['1.6.0-rc.1', 'prod', 'prod 发布仅允许纯稳定版本号'],
  ['1.6.0', 'test', 'test 发布必须显式指定 alpha.N / beta.N / rc.N 预发布号（RELEASE_VERSION）'],
  ['1.5.4-rc.1', 'test', 'self_print test 发布主版本必须 >= 1.5.5'],
  ['1.6.0', 'dev', '非法环境: dev，仅支持 prod / test'],
  ['1.6', 'prod', '非法版本号: 1.6'],
])('a release %s in %s: %s', (version, env, refusal) => {
  const validate = () => validateReleaseVersion(version, env)
  if (refusal) expect(validate).toThrow(new Error(refusal))
  else expect(validate()).toBe(version)
})
