/** Where the phone check places merchants who can log in with their phone at once. */
export const QUICK_LOGIN = { device: 2, place: 9 }

export const isQuickLogin = (device?: number, place?: number) =>
  device === QUICK_LOGIN.device && place === QUICK_LOGIN.place
