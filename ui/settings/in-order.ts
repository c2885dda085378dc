/**
 * Answers may arrive in another order than they were asked for. `const isNews = ask()` before the request,
 * `if (!isNews()) return` after it: what is older than something already shown is worthless.
 */
export function inOrder() {
  let asked = 0
  let shown = 0
  return () => {
    asked += 1
    const mine = asked
    return () => {
      if (mine < shown) return false
      shown = mine
      return true
    }
  }
}
