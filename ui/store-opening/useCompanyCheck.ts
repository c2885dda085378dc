import { ref } from 'vue'
import { checkCompany } from '../api/merchants'

export type Verdict = 'free' | 'taken' | 'unknown'

interface Asked {
  name: string
  verdict: Promise<Verdict>
}

interface Words {
  /** each says what stands below the field */
  taken(): string
  unknown(error: unknown): string
}

/** Asks the cloud whether a new company may have a name, and says below the field what is wrong. */
export function useCompanyCheck(words: Words) {
  const checking = ref(false)
  const error = ref('')
  let last: Asked | undefined

  /** The same name is asked about once, until there is an answer. */
  function check(name: string): Promise<Verdict> {
    if (last?.name === name) return last.verdict
    const mine: Asked = { name, verdict: ask(name, () => last === mine) }
    last = mine
    return mine.verdict
  }

  async function ask(name: string, isWanted: () => boolean): Promise<Verdict> {
    checking.value = true
    error.value = ''
    let verdict: Verdict = 'unknown'
    let complaint = ''
    try {
      const { data } = await checkCompany(name)
      verdict = data?.available === true ? 'free' : 'taken'
      if (isWanted() && verdict === 'taken') complaint = words.taken()
    } catch (failure) {
      if (isWanted()) complaint = words.unknown(failure)
    }
    if (!isWanted()) return verdict
    checking.value = false
    error.value = complaint
    if (verdict === 'unknown') last = undefined
    return verdict
  }

  /** The name has been changed: what was said, or is still to come, meant another one. */
  function forget() {
    last = undefined
    checking.value = false
    error.value = ''
  }

  return { checking, error, check, forget }
}
