/** The frame that every page of the cloud shares. */
export const page = (title: string, body: string) => `<!doctype html>
<html lang="zh-CN">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<link rel="icon" href="data:,">
<title>${title}</title>
<style>
  :root { color-scheme: light dark; --line: #8884; --accent: light-dark(#1664c0, #8ab8f2) }
  body { max-width: 60rem; margin: 2rem auto; padding: 0 1.5rem; font: 16px/1.6 system-ui, sans-serif }
  h1 { font-size: 1.5rem } h2 { font-size: 1.1rem; margin-top: 2rem }
  a { color: var(--accent) }
  article, fieldset { border: 1px solid var(--line); border-radius: 8px; padding: 1rem; margin: 1rem 0 }
  button, input, select { font: inherit; padding: .25rem .6rem; max-width: 100%; box-sizing: border-box }
  input[type=number] { width: 4rem }
  label { margin-right: 1rem; white-space: nowrap }
  pre { overflow: auto; font-size: .8rem; line-height: 1.5 }
</style>
${body}
</html>`
