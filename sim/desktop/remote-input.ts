/*
 * Replays a click, a turn of the wheel, a key or a piece of text on a page through the browser's
 * input commands. Each command is awaited before the next, so the page gets the events in their
 * natural order.
 */
import type { Page } from './page'

/** What somebody does to a picture of a page. */
export type Input =
  | { do: 'click'; x: number; y: number; count?: number }
  | { do: 'scroll'; x: number; y: number; by: number }
  | { do: 'press'; key: string; code?: string; keyCode?: number; modifiers?: number }
  | { do: 'type'; text: string }

/**
 * The bit for Shift in the browser's modifiers, where Alt is 1, Ctrl 2 and Meta 4.
 */
const SHIFT = 8

/** Does the same to the page itself. */
export async function passOn(input: Input, { send }: Page) {
  if (input.do === 'click') {
    const mouse = { x: input.x, y: input.y, clickCount: input.count ?? 1 }
    await send('Input.dispatchMouseEvent', { ...mouse, type: 'mouseMoved' })
    await send('Input.dispatchMouseEvent', { ...mouse, type: 'mousePressed', button: 'left' })
    await send('Input.dispatchMouseEvent', { ...mouse, type: 'mouseReleased', button: 'left' })
  }
  if (input.do === 'scroll') {
    const { x, y, by: deltaY } = input
    await send('Input.dispatchMouseEvent', { type: 'mouseWheel', x, y, deltaX: 0, deltaY })
  }
  if (input.do === 'type') await send('Input.insertText', { text: input.text })
  if (input.do === 'press') {
    const { key, code, modifiers = 0, keyCode: windowsVirtualKeyCode } = input
    // With Ctrl, Alt or Meta a letter is a shortcut and must not be typed: "A" with modifiers 8
    // carries text, "a" with 2 carries none. Named keys such as "ArrowLeft" are longer than one
    // character and carry none either.
    const isCharacter = key.length === 1 && (modifiers === 0 || modifiers === SHIFT)
    const text = key === 'Enter' ? '\r' : isCharacter ? key : undefined
    const pressed = { key, code, modifiers, windowsVirtualKeyCode }
    await send('Input.dispatchKeyEvent', { ...pressed, type: 'keyDown', text })
    await send('Input.dispatchKeyEvent', { ...pressed, type: 'keyUp' })
  }
}
