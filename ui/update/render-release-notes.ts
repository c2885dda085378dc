import { marked } from 'marked'

/** Code, styling, embedded documents and fields: they go with all that they hold. */
const dropped = new Set(
  'script style iframe frame frameset object embed applet template noscript noembed noframes link meta base title svg math canvas audio video source track portal textarea select button input form dialog'.split(
    ' ',
  ),
)
/** What Markdown makes, without links and pictures, which lead nowhere here. */
const allowed = new Set(
  'h1 h2 h3 h4 h5 h6 p br hr ul ol li strong b em i u s del code pre blockquote table thead tbody tr th td'.split(
    ' ',
  ),
)

/** Markdown from outside as HTML that can be put into the page: nothing in it runs, loads or leads away. */
export function renderReleaseNotes(markdown: string): string {
  const source = document.createElement('template')
  source.innerHTML = marked.parse(markdown, { async: false })
  const container = document.createElement('div')
  copyInto(container, source.content)
  return container.innerHTML
}

function copyInto(parent: Element, from: Node) {
  for (const node of from.childNodes) {
    if (node.nodeType === Node.TEXT_NODE) parent.append(node.textContent ?? '')
    if (node.nodeType !== Node.ELEMENT_NODE) continue
    const tag = (node as Element).tagName.toLowerCase()
    if (dropped.has(tag)) continue
    if (!allowed.has(tag)) copyInto(parent, node)
    else {
      const copy = document.createElement(tag)
      parent.append(copy)
      copyInto(copy, node)
    }
  }
}
