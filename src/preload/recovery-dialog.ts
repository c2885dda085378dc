import { ipcRenderer } from 'electron'

/** The dialog's page has no script of its own: here its seconds are counted and its buttons answer. */
const DELETE = 0
const SKIP = 1

window.addEventListener('DOMContentLoaded', start, { once: true })

function start() {
  const countdown = document.querySelector<HTMLElement>('#countdown')
  const text = countdown?.dataset.text ?? ''
  let seconds = Number(countdown?.dataset.seconds)

  const showSeconds = () => {
    if (countdown) countdown.textContent = text.replaceAll('{seconds}', `${seconds}`)
  }
  const answer = (choice: number) => {
    clearInterval(timer)
    ipcRenderer.send('recovery-dialog-result', choice)
  }
  const timer = setInterval(() => {
    seconds--
    if (seconds > 0) showSeconds()
    else answer(SKIP)
  }, 1000)

  showSeconds()
  document.querySelector('#delete')?.addEventListener('click', () => answer(DELETE))
  document.querySelector('#skip')?.addEventListener('click', () => answer(SKIP))
}
