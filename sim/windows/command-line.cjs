/**
 * Takes a command line apart as Windows programs do it.
 * @param {string} line
 */
function splitArguments(line) {
  const args = []
  let current = ''
  let isQuoted = false
  let hasBegun = false
  for (let at = 0; at < line.length; at++) {
    const slashes = /^\\*/.exec(line.slice(at))?.[0].length ?? 0
    if (slashes > 0 && line[at + slashes] === '"') {
      // Backslashes count in pairs before a quote; an odd one makes the quote a plain character.
      const isPlainQuote = slashes % 2 === 1
      current += '\\'.repeat(slashes >> 1) + (isPlainQuote ? '"' : '')
      at += isPlainQuote ? slashes : slashes - 1
      hasBegun = true
    } else if (line[at] === '"') {
      if (isQuoted && line[at + 1] === '"') current += line[at++]
      else isQuoted = !isQuoted
      hasBegun = true
    } else if (/[ \t]/.test(line[at]) && !isQuoted) {
      if (hasBegun) args.push(current)
      current = ''
      hasBegun = false
    } else {
      current += line[at]
      hasBegun = true
    }
  }
  if (hasBegun) args.push(current)
  return args
}

/**
 * Takes a line of the command shell apart: `operator` tells when a part runs, after the one before;
 * `streams` where its output goes. The shell knows no escaped quotes, only pairs of them, so it may
 * see an operator in an argument.
 * @param {string} line
 */
function splitShellLine(line) {
  const parts = [{ operator: '&', text: '' }]
  const pieces = /"[^"]*"?|\^.|>&\d|&&|\|\||[&|]|(?:(?!>&\d)[^"^&|])+|\^$/gs
  for (const [piece] of line.matchAll(pieces)) {
    const part = parts[parts.length - 1]
    if (/^[&|]/.test(piece)) parts.push({ operator: piece, text: '' })
    else part.text += piece.startsWith('^') ? piece.slice(1) : piece
  }
  return parts.map(({ operator, text }) => ({ operator, ...takeRedirections(text) }))
}

/** @param {string} text */
function takeRedirections(text) {
  const streams = { 1: 'stdout', 2: 'stderr' }
  const redirections = /"[^"]*"?|(?:(?<!\S)([12]))?>\s*(nul\b|&[12]|\S*)/gi
  const rest = text.replace(redirections, (all, stream = '1', target) => {
    if (target === undefined) return all
    if (!/^(nul|&[12])$/i.test(target)) throw new Error(`${all} is not simulated`)
    streams[stream] = target.startsWith('&') ? streams[target[1]] : 'nul'
    return ''
  })
  return { text: rest.trim(), streams }
}

module.exports = { splitArguments, splitShellLine }
