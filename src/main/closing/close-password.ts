import { randomBytes, scryptSync, timingSafeEqual } from 'node:crypto'

const TAG = '$scrypt$'
const COST = { N: 2 ** 14, r: 8, p: 1 }
const HASH_BYTES = 32

/** `$scrypt$N,r,p$salt$hash`: a stored hash stays valid when the cost is raised later. */
export function protectPassword(password: string): string {
  const salt = randomBytes(16)
  const hash = scryptSync(password, salt, HASH_BYTES, COST)
  const cost = [COST.N, COST.r, COST.p].join()
  return `${TAG}${cost}$${salt.toString('base64')}$${hash.toString('base64')}`
}

export function isProtected(stored: string): boolean {
  return stored.startsWith(TAG)
}

export function matchesPassword(password: string, stored: string): boolean {
  if (!isProtected(stored)) return false
  const [cost = '', salt = '', expected = ''] = stored.slice(TAG.length).split('$')
  const [N, r, p] = cost.split(',').map(Number)
  try {
    const hash = scryptSync(password, Buffer.from(salt, 'base64'), HASH_BYTES, { N, r, p })
    return timingSafeEqual(hash, Buffer.from(expected, 'base64'))
  } catch {
    // a damaged entry, which no password fits
    return false
  }
}
