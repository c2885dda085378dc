/**
 * A number as Windows writes it: at most 15 digits, very large and very small ones with an exponent.
 * @param {number} value
 */
function numberText(value) {
  const [digits, exponent] = value.toExponential(14).split('e')
  const power = Number(exponent)
  if (value === 0 || (power >= -4 && power < 15)) return String(Number(value.toPrecision(15)))
  const sign = power < 0 ? '-' : '+'
  return `${Number(digits)}E${sign}${String(Math.abs(power)).padStart(2, '0')}`
}

module.exports = { numberText }
