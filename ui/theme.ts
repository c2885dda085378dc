/** One class on the root element switches every colour, the component kit's included. */
export function showTheme(isDark: boolean) {
  document.documentElement.classList.toggle('dark', isDark)
}
