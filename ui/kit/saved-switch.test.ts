/*
 * Mounts the switch in a real document under a parent that holds its state, then clicks it while
 * free and while busy, noting parent state and native checkbox after each click.
 */
import { expect, test } from 'vitest'
import { createApp, h, nextTick, reactive } from 'vue'
import SavedSwitch from './SavedSwitch.vue'

test('a switch turns under the mouse and the keyboard, and stands still while it is saved', async () => {
  const state = reactive({ isOn: false, isBusy: false })
  const app = createApp(() =>
    h(SavedSwitch, {
      modelValue: state.isOn,
      isBusy: state.isBusy,
      'onUpdate:modelValue': (isOn: boolean) => {
        state.isOn = isOn
      },
    }),
  )
  const place = document.body.appendChild(document.createElement('div'))
  app.mount(place)
  const input = place.querySelector('input') as HTMLInputElement
  const knob = place.querySelector('.el-switch__core') as HTMLElement

  const turns: unknown[] = []
  for (const isBusy of [false, true]) {
    state.isBusy = isBusy
    await nextTick()
    // Three clicks end on the opposite state: the free round leaves the switch on, so in the busy
    // round a click that got through would show as off.
    for (const pressed of [input, knob, input]) {
      pressed.click()
      await nextTick()
      turns.push([state.isOn, input.checked])
    }
  }
  const [on, off] = [
    [true, true],
    [false, false],
  ]
  expect(turns).toEqual([on, off, on, on, on, on])
  app.unmount()
})
