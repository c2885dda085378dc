import type { Shop } from './shop'

/** What a newcomer cannot guess: the terminal speaks Chinese until somebody chooses another language. */
export const firstSteps = ({ accounts: [account] }: Shop, { isDevelopment = false } = {}) => [
  `log in as    ${account?.username}, password ${account?.password} (click at the top left)`,
  'in English   after the login: 设置 → 程序设置 → 界面语言',
  ...(isDevelopment ? ['an update    is not installed here: 点击重启更新 only plays it'] : []),
]
