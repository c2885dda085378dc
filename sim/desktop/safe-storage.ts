/*
 * Encrypts and decrypts short texts with AES-256-GCM under a key kept in a file below the
 * simulated PC's root. Both directions first check that the app is ready and that no fault
 * switches encryption off. The result holds the IV, the tag and the ciphertext in that order, and
 * decryption cuts it apart by the same two lengths.
 */
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { thisPc } from '../pc'
import { app } from './app'
import { fault } from './faults'
import { loud } from './stand-in'

const IV_LENGTH = 12
const TAG_LENGTH = 16

/** The user's own key: what one PC has protected, another cannot read. */
function userKey(): Buffer {
  const file = path.join(thisPc().root, 'desktop/data-protection-key')
  // The key is made at first use and then stays; replacing the file makes whatever was encrypted
  // before unreadable.
  if (!fs.existsSync(file)) {
    fs.mkdirSync(path.dirname(file), { recursive: true })
    fs.writeFileSync(file, randomBytes(32))
  }
  return fs.readFileSync(file)
}

const isEncryptionAvailable = () => app.isReady() && !fault('protectionUnavailable')

function refuseUnlessAvailable(what: string) {
  if (!app.isReady()) throw new Error('safeStorage cannot be used before app is ready')
  if (!isEncryptionAvailable()) {
    throw new Error(`Error while ${what}. Encryption is not available.`)
  }
}

export const safeStorage = loud('safeStorage', {
  isEncryptionAvailable,

  encryptString(text: string): Buffer {
    refuseUnlessAvailable('encrypting the text provided to safeStorage.encryptString')
    // GCM needs a fresh IV for each text under one key, so equal texts give different results.
    const iv = randomBytes(IV_LENGTH)
    const cipher = createCipheriv('aes-256-gcm', userKey(), iv)
    const secret = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
    // A text of 3 bytes gives 12 + 16 + 3 = 31 bytes.
    return Buffer.concat([iv, cipher.getAuthTag(), secret])
  },

  decryptString(bytes: Buffer): string {
    const what = 'decrypting the ciphertext provided to safeStorage.decryptString'
    refuseUnlessAvailable(what)
    try {
      if (fault('unprotectFails')) throw new Error()
      const decipher = createDecipheriv('aes-256-gcm', userKey(), bytes.subarray(0, IV_LENGTH))
      decipher.setAuthTag(bytes.subarray(IV_LENGTH, IV_LENGTH + TAG_LENGTH))
      const text = decipher.update(bytes.subarray(IV_LENGTH + TAG_LENGTH))
      // final throws when the tag does not fit, as with another PC's key or altered bytes; the
      // catch turns this into the same error as the simulated fault.
      return Buffer.concat([text, decipher.final()]).toString('utf8')
    } catch {
      throw new Error(`Error while ${what}.`)
    }
  },
})
