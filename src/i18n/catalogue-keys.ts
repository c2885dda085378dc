import type zhCN from './locales/zh-CN.json'

export type Catalogue = typeof zhCN

type DottedLeaves<Tree> = {
  [Name in keyof Tree & string]: Tree[Name] extends string
    ? Name
    : `${Name}.${DottedLeaves<Tree[Name]>}`
}[keyof Tree & string]

/** Every text of the catalogues by its dotted key; a misspelt key fails the build. */
export type MessageKey = DottedLeaves<Catalogue>
