/** What a script asks for that the stand-ins do not know. No error handling of a script hides it. */
class NotSimulated extends Error {
  /** @param {string} what */
  constructor(what) {
    super(`${what} is not simulated`)
  }
}

module.exports = { NotSimulated }
