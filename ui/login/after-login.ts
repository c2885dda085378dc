import { forget, keptText } from '../browser-storage'
import { usePageRouter } from '../page'
import { pause } from '../pause'

/** Time to read that it has worked. */
const NEWS_LASTS = 300
export const newsIsRead = () => pause(NEWS_LASTS)

/** Where somebody goes who has logged in. */
export function useAfterLogin() {
  const router = usePageRouter()

  async function toPrint() {
    try {
      await router.push('/print')
      console.log('登录成功，跳转到 /print')
    } catch (error) {
      console.error('跳转到 /print 失败', error)
    }
  }

  /** To the page that asked for the login, else to the print tasks. */
  async function goOn() {
    const address = keptText('redirect_after_login')
    if (!address) return toPrint()
    forget('redirect_after_login')
    await router.push(address.replace(/^#/, ''))
  }

  return { toPrint, goOn }
}
