import { ElMessage, ElMessageBox, type MessageType } from 'element-plus'
import { i18n } from './i18n'

/** Below the title bar, which swallows clicks. */
const BELOW_TITLE_BAR = 56

/** Stays for three seconds, unless another time is given. */
const show =
  (type: MessageType) =>
  (message: string, duration = 3000) => {
    ElMessage({ type, message, duration, offset: BELOW_TITLE_BAR, grouping: true })
  }

/** Short news that leaves by itself: never for something that must be acted on. */
export const toast = {
  info: show('info'),
  success: show('success'),
  warning: show('warning'),
  error: show('error'),
  closeAll: () => ElMessage.closeAll(),
}

/** What the platform puts before the reason of a request that the main process refused. */
const REMOTE = /^Error invoking remote method '[^']*': (\w*Error: )?/

/** A failure's own text, which the cloud client has made readable, else the given one. */
export const reasonOf = (error: unknown, otherwise: string) =>
  (error instanceof Error && error.message.replace(REMOTE, '')) || otherwise

interface Question {
  title: string
  text: string
  yes?: string
  no?: string
  type?: 'info' | 'success' | 'warning' | 'error'
  /** what it does cannot be taken back */
  isDangerous?: boolean
}

// A second click of an impatient pair lands beside the box and must not answer it.
const common = { closeOnClickModal: false, autofocus: true }

const READING_TIME = 300

/** The answer of somebody who can have read the box. Fails when it is closed. */
async function answerTo<Answer>(box: Promise<Answer>): Promise<Answer> {
  let shownAt = Number.POSITIVE_INFINITY
  requestAnimationFrame(() => {
    shownAt = performance.now()
  })
  // An Enter key that is still down, or pressed twice, meant the button before.
  const holdBack = (event: KeyboardEvent) => {
    const isHasty = event.repeat || performance.now() - shownAt < READING_TIME
    if (event.key !== 'Enter' || !isHasty) return
    event.preventDefault()
    event.stopPropagation()
  }
  const whileOpen = new AbortController()
  const { signal } = whileOpen
  window.addEventListener('keydown', holdBack, { capture: true, signal })
  // The kit closes a box whose page is left, as after a forced logout, but never answers it.
  const left = new Promise<never>((_, leave) =>
    window.addEventListener('hashchange', leave, { signal }),
  )
  try {
    return await Promise.race([box, left])
  } finally {
    whileOpen.abort()
  }
}

/** Asks before something is done. Closing the box means no. */
export async function confirmed({ title, text, yes, no, type, isDangerous }: Question) {
  const { t } = i18n.global
  try {
    const box = ElMessageBox.confirm(text, title, {
      ...common,
      type,
      confirmButtonText: yes ?? t('common.confirm'),
      cancelButtonText: no ?? t('common.cancel'),
      confirmButtonClass: isDangerous ? 'dangerous' : '',
    })
    await answerTo(box)
    return true
  } catch {
    return false
  }
}

/** Tells something that must have been read. Completes when the box is gone, however it was closed. */
export async function notice({ title, text, yes, type }: Omit<Question, 'no' | 'isDangerous'>) {
  const confirmButtonText = yes ?? i18n.global.t('common.confirm')
  const box = ElMessageBox.alert(text, title, { ...common, type, confirmButtonText })
  await answerTo(box).catch(() => {})
}
