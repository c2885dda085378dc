export interface RecoveryDialogTexts {
  language: string
  title: string
  message: string
  /** with the place of `{seconds}` */
  countdown: string
  seconds: number
  deleteTask: string
  skip: string
}

/** The dialog's page. Task names come from outside, so every text goes in as plain text. */
export function recoveryDialogPage(texts: RecoveryDialogTexts): string {
  return `<!doctype html>
<html lang="${plain(texts.language)}">
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'">
<title>${plain(texts.title)}</title>
<style>${STYLE}</style>
<main role="alertdialog" aria-labelledby="title" aria-describedby="message">
  <h1 id="title">${plain(texts.title)}</h1>
  <p id="message" tabindex="-1">${plain(texts.message)}</p>
  <p id="countdown" data-text="${plain(texts.countdown)}" data-seconds="${texts.seconds}"></p>
  <footer>
    <button id="delete">${plain(texts.deleteTask)}</button>
    <button id="skip" autofocus>${plain(texts.skip)}</button>
  </footer>
</main>
</html>
`
}

const plain = (text: string) => text.replace(/[&<>"]/g, (sign) => `&#${sign.charCodeAt(0)};`)

const STYLE = `
:root {
  color-scheme: light dark;
  --card: #ffffff; --text: #1f2329; --muted: #5f6368; --edge: #d5d9e0;
  --primary: #1664c0; --primary-hover: #12549f; --on-primary: #ffffff;
  --danger: #c62828; --danger-hover: #fdeceb;
}
@media (prefers-color-scheme: dark) {
  :root {
    --card: #26292f; --text: #e8eaed; --muted: #a9afb8; --edge: #454a53;
    --primary: #8ab8f0; --primary-hover: #a5c8f4; --on-primary: #10233a;
    --danger: #ff9a92; --danger-hover: #43302f;
  }
}
* { box-sizing: border-box; margin: 0; }
html, body { height: 100%; overflow: hidden; background: transparent; }
body {
  padding: 10px;
  color: var(--text);
  font: 14px/1.5 'Segoe UI', 'Microsoft YaHei UI', system-ui, sans-serif;
  user-select: none;
}
main {
  display: flex;
  flex-direction: column;
  height: 100%;
  padding: 18px 20px 16px;
  border: 1px solid var(--edge);
  border-radius: 8px;
  background: var(--card);
  box-shadow: 0 2px 9px rgb(0 0 0 / 0.28);
}
h1 { font-size: 16px; font-weight: 600; }
#message { flex: 1; margin: 8px 0; overflow: auto; white-space: pre-line; overflow-wrap: anywhere; outline: none; }
#countdown { color: var(--muted); font-size: 12px; }
footer { display: flex; justify-content: flex-end; gap: 8px; margin-top: 10px; }
button {
  min-width: 88px;
  padding: 5px 16px;
  border: 1px solid var(--primary);
  border-radius: 4px;
  background: var(--primary);
  color: var(--on-primary);
  font: inherit;
}
button:hover { border-color: var(--primary-hover); background: var(--primary-hover); }
button:focus-visible { outline: 2px solid var(--primary); outline-offset: 2px; }
#delete { border-color: var(--danger); background: transparent; color: var(--danger); }
#delete:hover { background: var(--danger-hover); }
#delete:focus-visible { outline-color: var(--danger); }
`
