import type { SystemPrinter } from './types'

/** The cloud may give null for a name that a printer lacks. */
const normal = (name?: string | null) => (name ?? '').trim().toLowerCase()
const namesOf = ({ name, displayName }: SystemPrinter) => [name, displayName || name]

/**
 * The installed printer that the cloud means. Stores type names as they like, and Windows shows a shared
 * printer under a path: the strictest rule that finds one decides. `bare` takes the PC off a share's name.
 */
export function matchPrinter(
  wanted: { name?: string | null; alias?: string | null },
  installed: SystemPrinter[],
  bare: (name: string) => string,
): SystemPrinter | undefined {
  const [name, alias] = [normal(wanted.name), normal(wanted.alias)]
  const [bareName, bareAlias] = [bare(name), bare(alias)]
  const find = (isMeant: (candidate: string) => boolean, form = (candidate: string) => candidate) =>
    installed.find((printer) =>
      namesOf(printer).some((candidate) => {
        const text = form(normal(candidate))
        return text !== '' && isMeant(text)
      }),
    )
  return (
    find((candidate) => candidate === name || candidate === alias) ??
    find(overlaps(name)) ??
    find(overlaps(alias)) ??
    find(overlaps(bareName), bare) ??
    (bareAlias === bareName ? undefined : find(overlaps(bareAlias), bare))
  )
}

const overlaps = (wanted: string) => (candidate: string) =>
  wanted !== '' && (candidate.includes(wanted) || wanted.includes(candidate))
