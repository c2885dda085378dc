/** Some texts carry a symbol of their own, in whose place the screens draw an icon. */
export const withoutSymbol = (text: string) =>
  text.replace(/\p{Extended_Pictographic}\uFE0F?\s*/gu, '')
