/*
 * Tests the business hours store against a clock set by hand: the verdict on being open, the
 * message about the next change, and the hours kept after loading. Each test gets its store after
 * the page is set up. Expected messages are built with the same `t`, so a new wording breaks
 * nothing here.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { computed } from 'vue'
import type { FileConfig } from '../../src/shared/records/cloud'
import { t } from '../i18n'
import { setUpPage } from '../test-tools/test-page'
import { useBusinessHoursStore } from './business-hours'

let hours: ReturnType<typeof useBusinessHoursStore>
beforeEach(async () => {
  // Only `Date` is faked, so timers that the page setup may wait for still run. It comes before
  // the store is made because the store reads the clock at once.
  vi.useFakeTimers({ toFake: ['Date'] })
  await setUpPage()
  hours = useBusinessHoursStore()
})
afterEach(() => vi.useRealTimers())

/**
 * Without a zone the text is read as local time, just as the store reads the hours, so the cases
 * hold in any time zone.
 */
const at = (time: string) => vi.setSystemTime(new Date(`2027-03-01T${time}:00`))
const day = (start: string, end: string) => ({ start, end })

// The start counts as open and the end does not. Of hours listed by day only key 1 is looked at:
// without it the usual 09:00 to 18:00 apply, so 12:00 is open. An unreadable start becomes NaN,
// which fails every comparison, and the number 9 means 540 minutes.
test.each<[mode: number | string | undefined, FileConfig['business_hours'], string, boolean]>([
  [2, day('09:00', '18:00'), '08:59', false],
  [2, day('09:00', '18:00'), '09:00', true],
  ['2', day('09:00', '18:00'), '17:59', true],
  [2, day('09:00', '18:00'), '18:00', false],
  [2, day('22:00', '02:00'), '23:00', false],
  [2, { 1: [day('10:00', '11:00')], 2: [day('00:00', '23:59')] }, '12:00', false],
  [2, { 2: [day('00:00', '01:00')] }, '12:00', true],
  [2, day('nine', '18:00'), '12:00', false],
  [2, { start: 9, end: '18:00' } as never, '12:00', true],
  [2, undefined, '23:00', true],
  [3, day('00:00', '23:59'), '12:00', false],
  [undefined, day('09:00', '18:00'), '23:00', true],
  [4, day('09:00', '18:00'), '23:00', true],
])(
  'mode %s with the hours %j at %s: open is %s',
  (business_hours_mode, business_hours, time, isOpen) => {
    at(time)
    hours.loadFromStoreConfig({ business_hours_mode, business_hours })
    expect(hours.isStoreOpenNow()).toBe(isOpen)
  },
)

test('the time until the next change is told, and goes on with the clock', () => {
  const next = computed(() => hours.calculateNextChangeInfo())
  expect(next.value).toBe('')
  at('17:15')
  hours.loadFromStoreConfig({ business_hours_mode: 2, business_hours: day('09:00', '18:00') })
  const texts = ['17:15', '08:00', '19:30', '18:00', '08:30'].map((time) => {
    at(time)
    // Setting the clock is not reactive, so the computed text would stay the old one without
    // `renew`. At 19:30 the wait is 540 - 1170 + 1440 = 810 minutes, or 13 hours 30.
    hours.renew()
    return next.value
  })
  expect(texts).toEqual([
    t('settings.closingInMinutes', { minutes: 45 }),
    t('settings.openingInHours', { hours: 1, minutes: 0 }),
    t('settings.openingInHours', { hours: 13, minutes: 30 }),
    t('settings.openingInHours', { hours: 15, minutes: 0 }),
    t('settings.openingInMinutes', { minutes: 30 }),
  ])
})

test('the hours shown are those of the first day; a missing end is guessed only by a whole load', () => {
  // Number-like keys are walked in ascending order, so day 2 comes first although it is written
  // last.
  const business_hours = { 3: [day('12:00', '13:00')], 2: [{ start: '10:00' }] }
  const told = { business_hours_mode: 2, business_hours } as unknown as FileConfig
  hours.loadFromStoreConfig({ business_hours_mode: 2, business_hours: day('08:00', '20:00') })
  hours.loadFromStoreConfig(told)
  expect(hours.config).toEqual({ enabled: true, start: '10:00', end: '20:00' })
  hours.loadConfig(told)
  expect(hours.config).toEqual({ enabled: true, start: '10:00', end: '18:00' })
  // Flat hours hold no list of slots, so `loadConfig` changes nothing. Mode 1 then only switches
  // `enabled` off and keeps both times.
  hours.loadConfig({ business_hours: day('01:00', '02:00') })
  hours.loadFromStoreConfig({ business_hours_mode: 1 })
  expect(hours.config).toEqual({ enabled: false, start: '10:00', end: '18:00' })
})
