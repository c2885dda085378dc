import axe from 'axe-core'
import type { Page } from 'playwright-core'

/** What a person would complain about: one line each. */
export async function lookOver(page: Page): Promise<string[]> {
  return [
    ...(await accessibilityFaults(page)),
    ...(await page.evaluate(cutTexts)),
    ...(await page.evaluate(cutHints)),
    ...(await page.evaluate(needlessScrolling)),
    ...(await keyboardFaults(page)),
  ]
}

const RULES = ['wcag2a', 'wcag2aa', 'wcag21a', 'wcag21aa']

async function accessibilityFaults(page: Page): Promise<string[]> {
  await page.evaluate(axe.source)
  const faults = await page.evaluate(async (rules) => {
    const { violations } = await (window as unknown as { axe: typeof axe }).axe.run(document, {
      runOnly: rules,
      resultTypes: ['violations'],
    })
    return violations.flatMap(({ id, help, nodes }) =>
      nodes.map(({ html, any }) => [id, any[0]?.message ?? help, html.slice(0, 200)].join(': ')),
    )
  }, RULES)
  return faults
}

/** Runs in the page. A name may be shortened when its whole text is the tooltip. */
function cutTexts(): string[] {
  const faults: string[] = []
  const texts = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT)
  const seen = new Set<Element>()
  while (texts.nextNode()) {
    const element = texts.currentNode.parentElement
    const text = texts.currentNode.textContent?.trim()
    if (!element || !text || seen.has(element) || !element.checkVisibility()) continue
    seen.add(element)
    const range = document.createRange()
    range.selectNodeContents(texts.currentNode)
    const box = range.getBoundingClientRect()
    if (box.width < 2 || box.height < 2) continue
    let isReachable = false
    for (let place: Element | null = element; place; place = place.parentElement) {
      const style = getComputedStyle(place)
      const clip = place.getBoundingClientRect()
      if (style.clipPath !== 'none' || clip.width < 2) isReachable = true // for screen readers only
      if (/auto|scroll/.test(style.overflowX + style.overflowY)) isReachable = true
      if (isReachable) break
      const hides = style.overflowX !== 'visible' || style.overflowY !== 'visible'
      const isCut = box.right > clip.right + 1 || box.left < clip.left - 1
      const isLow = box.bottom > clip.bottom + 3 || box.top < clip.top - 3
      if (hides && (isCut || isLow) && !element.closest('[title]')) {
        faults.push(`cut text: ${text.slice(0, 80)}`)
        break
      }
      if (style.position === 'fixed') break
    }
    const isOutside = box.right > innerWidth + 1 || box.bottom > innerHeight + 1
    if (!isReachable && isOutside) faults.push(`text outside of the window: ${text.slice(0, 80)}`)
  }
  return faults
}

/** Runs in the page. The hint of an empty field tells what to type, so it is there to be read whole. */
function cutHints(): string[] {
  const canvas = document.createElement('canvas').getContext('2d')
  return [...document.querySelectorAll<HTMLInputElement>('input[placeholder]')].flatMap((field) => {
    if (!canvas || !field.checkVisibility() || field.value || !field.clientWidth) return []
    const { font, paddingLeft, paddingRight } = getComputedStyle(field)
    canvas.font = font
    const room =
      field.clientWidth - Number.parseFloat(paddingLeft) - Number.parseFloat(paddingRight)
    const isCut = canvas.measureText(field.placeholder).width > room + 1
    return isCut ? [`cut hint: ${field.placeholder}`] : []
  })
}

/** Runs in the page. A scroll bar for a few pixels shows nothing new, and takes room from the rest. */
function needlessScrolling(): string[] {
  const FEW = 4
  return [...document.querySelectorAll('*')].flatMap((element) => {
    const { overflowX, overflowY } = getComputedStyle(element)
    const beyond = [
      /auto|scroll/.test(overflowX) && element.scrollWidth - element.clientWidth,
      /auto|scroll/.test(overflowY) && element.scrollHeight - element.clientHeight,
    ]
    const isNeedless = beyond.some((pixels) => pixels && pixels < FEW)
    return isNeedless ? [`scrolls for ${beyond} px: ${element.outerHTML.slice(0, 120)}`] : []
  })
}

/** All that a mouse can press is reached by the Tab key, and shows that it has the focus. */
async function keyboardFaults(page: Page): Promise<string[]> {
  const count = await page.evaluate(markPressable)
  for (let step = 0; step < count * 2 + 20; step += 1) {
    await page.keyboard.press('Tab')
    if (await page.evaluate(noteFocus)) break
  }
  // Components learn of it first, and draw themselves anew.
  await page.evaluate(() => (document.activeElement as HTMLElement | null)?.blur())
  return page.evaluate(tellUnreached)
}

interface Walk {
  pressable: Element[]
  stops: { element: Element; look: string }[]
  /** how often it has left the page */
  ends: number
  look(element: Element): string
}
declare global {
  interface Window {
    walk: Walk
  }
}

/** Runs in the page. Behind a modal dialog nothing can be pressed. */
function markPressable(): number {
  const dialogs = [...document.querySelectorAll('[aria-modal="true"], dialog[open]')]
  const place = dialogs.filter((dialog) => dialog.checkVisibility()).at(-1) ?? document.body
  const isPointer = (element: Element | null) =>
    element !== null && getComputedStyle(element).cursor === 'pointer'
  const native = 'a[href], button, input, select, textarea, summary, [role="button"], [role="tab"]'
  const pressable = [...place.querySelectorAll('*')].filter(
    (element) =>
      element.checkVisibility({ visibilityProperty: true, opacityProperty: true }) &&
      !element.closest(
        '[inert], [aria-hidden="true"], :disabled, [aria-disabled="true"], .is-disabled',
      ) &&
      !element.matches('[type="hidden"], [type="file"]') &&
      (element.matches(native) || (isPointer(element) && !isPointer(element.parentElement))),
  )
  const surroundings = (element: Element) => {
    const chain: (Element | null | undefined)[] = [element, element.nextElementSibling]
    for (let up = element.parentElement, step = 0; up && step < 3; up = up.parentElement, step += 1)
      chain.push(up)
    return chain
  }
  window.walk = {
    pressable,
    stops: [],
    ends: 0,
    look: (element) =>
      surroundings(element)
        .map((part) => {
          if (!part) return ''
          const { outline, boxShadow, borderColor, backgroundColor } = getComputedStyle(part)
          return [outline, boxShadow, borderColor, backgroundColor].join()
        })
        .join('|'),
  }
  const focused = document.activeElement as HTMLElement | null
  // A dialog holds the focus only as long as it has it.
  if (place === document.body || !place.contains(focused)) focused?.blur()
  return pressable.length
}

/** Runs in the page; true when the walk has come round. */
function noteFocus(): boolean {
  const { stops, look } = window.walk
  const element = document.activeElement
  // The walk begins where somebody clicked last, and passes the end of the page once.
  if (!element || element === document.body) return ++window.walk.ends > 2
  if (stops.some((stop) => stop.element === element)) return true
  stops.push({ element, look: look(element) })
  return false
}

/** Runs in the page. Of a group that the arrow keys walk through, one member has the focus. */
function tellUnreached(): string[] {
  const { pressable, stops, look } = window.walk
  const GROUPS =
    '[role="radiogroup"], [role="tablist"], [role="listbox"], [role="menu"], [role="grid"]'
  const words = (element: Element) =>
    `${element.textContent?.trim().slice(0, 40) || element.getAttribute('aria-label') || ''} <${element.outerHTML.slice(0, 120)}>`
  const isReached = (element: Element) =>
    stops.some(
      (stop) =>
        stop.element.contains(element) ||
        element.contains(stop.element) ||
        element
          .closest('label, .el-select, .el-input, .el-input-number, .el-switch')
          ?.contains(stop.element) ||
        element.closest(GROUPS)?.contains(stop.element),
    )
  return [
    ...pressable
      // Short news may have left meanwhile.
      .filter((element) => element.checkVisibility() && !isReached(element))
      .map((element) => `not reached by keyboard: ${words(element)}`),
    ...stops
      .filter((stop) => stop.element.isConnected && look(stop.element) === stop.look)
      .map((stop) => `shows no focus: ${words(stop.element)}`),
    ...[...document.querySelectorAll('[tabindex]')]
      .filter((element) => (element as HTMLElement).tabIndex > 0)
      .map((element) => `out of the reading order: ${words(element)}`),
  ]
}
