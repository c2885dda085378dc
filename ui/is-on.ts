/** The cloud's flags come as booleans, as numbers and as the texts of both. */
export const isOn = (flag: unknown) => flag === true || flag === 'true' || Number(flag) > 0
