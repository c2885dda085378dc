/** Pictures of the windows, renewed all the time; clicks and keys on them go to the windows. */
export const remoteScreenPage = `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<link rel="icon" href="data:,">
<title>The shop's PC</title>
<style>
  body { margin: 0; padding: 16px 16px 64px; min-height: 100vh; box-sizing: border-box; display: flex;
    flex-wrap: wrap; gap: 16px; align-items: start; background: #2b5a83; font: 14px system-ui, sans-serif }
  figure { margin: 0; max-width: 100%; background: #fff; box-shadow: 0 4px 16px #0006 }
  figcaption { display: flex; gap: 4px; padding: 4px 8px; align-items: center; background: #e6e9ee }
  figcaption span { flex: 1 }
  canvas { display: block; max-width: 100% }
  canvas:focus { outline: 2px solid #ffb347 }
  footer { position: fixed; inset: auto 0 0; padding: 8px 16px; color: #fff; background: #16324a }
</style>
<footer role="status"></footer>
<script>
  const taskbar = document.querySelector('footer')
  const figures = new Map()
  // One after the other, or typed letters would change places.
  let deeds = Promise.resolve()
  const pass = (id, deed) => {
    const body = JSON.stringify(deed)
    deeds = deeds.then(() => fetch('/' + id, { method: 'POST', body })).catch(() => {})
    deeds.then(look)
  }
  const make = (name, properties, ...children) => {
    const element = Object.assign(document.createElement(name), properties)
    element.append(...children)
    return element
  }
  const button = (id, label, deed) =>
    make('button', { title: deed, onclick: () => pass(id, { frame: deed }) }, label)

  function frame({ id, title, hasFrame }) {
    const image = make('canvas', { width: 0, height: 0, tabIndex: 0, role: 'img', ariaLabel: title })
    const place = ({ offsetX, offsetY }) => {
      const scale = image.width / image.clientWidth
      return { x: offsetX * scale, y: offsetY * scale }
    }
    image.onclick = (event) => pass(id, { do: 'click', count: event.detail, ...place(event) })
    image.onwheel = (event) => {
      event.preventDefault()
      pass(id, { do: 'scroll', by: event.deltaY, ...place(event) })
    }
    image.onkeydown = (event) => {
      const { key, code, keyCode, altKey, ctrlKey, metaKey, shiftKey } = event
      if (ctrlKey && key === 'v') return // comes as "paste"
      event.preventDefault()
      const modifiers = altKey + 2 * ctrlKey + 4 * metaKey + 8 * shiftKey
      pass(id, { do: 'press', key, code, keyCode, modifiers })
    }
    image.onpaste = (event) => pass(id, { do: 'type', text: event.clipboardData.getData('text') })
    const buttons = hasFrame ? [button(id, '–', 'minimize'), button(id, '✕', 'close')] : []
    const caption = make('figcaption', {}, make('span', {}, title), ...buttons)
    return make('figure', {}, caption, image)
  }

  async function renew(image, id) {
    // A page that changes at this moment may never give its picture.
    const reply = await fetch('/' + id + '.png', { signal: AbortSignal.timeout(2000) })
    if (!reply.ok) return
    const picture = await createImageBitmap(await reply.blob())
    Object.assign(image, { width: picture.width, height: picture.height })
    image.getContext('2d').drawImage(picture, 0, 0)
  }

  let looking = false
  async function look() {
    if (looking) return
    looking = true
    await compare().catch(() => {})
    looking = false
  }

  /** Brings what is shown here up to what is on the PC's screen. */
  async function compare() {
    const windows = await fetch('/windows').then((reply) => reply.json()).catch(() => null)
    const open = (windows ?? []).filter((one) => !one.minimized)
    for (const [id, figure] of figures) {
      if (open.some((one) => one.id === id)) continue
      figure.remove()
      figures.delete(id)
    }
    for (const one of open) {
      if (figures.has(one.id)) continue
      figures.set(one.id, frame(one))
      taskbar.before(figures.get(one.id))
    }
    const minimized = (windows ?? []).filter((one) => one.minimized)
    taskbar.replaceChildren(
      windows ? '' : 'The terminal does not run.',
      ...minimized.map(({ id, title }) => button(id, title, 'restore')),
    )
    const renewing = [...figures].map(([id, figure]) => renew(figure.querySelector('canvas'), id))
    await Promise.allSettled(renewing)
  }
  const again = () => look().then(() => setTimeout(again, 700))
  again()
</script>
`
