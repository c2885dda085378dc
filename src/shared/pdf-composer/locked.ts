import type { Language } from '../message-lookup'

/**
 * Why a document does not print that only a password opens. The PDF worker says it in Chinese, since it knows no
 * language; the shop has to understand it, and to tell its customer.
 */
export const LOCKED: Record<Language, string> = {
  'zh-CN': '文件已加密，去除密码后即可打印',
  'zh-HK': '檔案已加密，移除密碼後即可打印',
  'en-US': 'it is locked, and prints once its password is removed',
  'ja-JP': 'パスワードで保護されています。パスワードを解除すると印刷できます',
  'ko-KR': '비밀번호로 잠겨 있습니다. 비밀번호를 제거하면 인쇄할 수 있습니다',
}
