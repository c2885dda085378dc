/*
 * Builds the page of a pop-up as one self-contained HTML text, with its styles, icon and close
 * button inside. The kind of notice selects the colours, and together with the presence of order
 * data it selects the icon; order data also adds a row of chips below the message. Titles,
 * messages and chip texts pass through `escapeHtml`, while colours and icon shapes go in as they
 * are and therefore have to remain constants of the source.
 */
import { t } from '../../shared/messages'
import { itemCountOf, memberOf, type NoticeData } from './order-texts'

export type NoticeKind = 'success' | 'warning' | 'error' | 'info'

/**
 * The gradient colours the bar at the left edge and the tile behind the icon; the two chip colours
 * serve the member chip alone.
 */
interface Palette {
  /** the ends of the gradient */
  from: string
  to: string
  chipBg: string
  chipColor: string
}

const palettes: Record<NoticeKind, Palette> = {
  success: {
    from: '#34d399',
    to: '#059669',
    chipBg: 'rgba(5, 150, 105, 0.08)',
    chipColor: '#059669',
  },
  warning: {
    from: '#fbbf24',
    to: '#f97316',
    chipBg: 'rgba(245, 158, 11, 0.1)',
    chipColor: '#d97706',
  },
  error: {
    from: '#f87171',
    to: '#ef4444',
    chipBg: 'rgba(239, 68, 68, 0.08)',
    chipColor: '#dc2626',
  },
  info: {
    from: '#4080ff',
    to: '#3370ff',
    chipBg: 'rgba(51, 112, 255, 0.08)',
    chipColor: '#3370ff',
  },
}

/**
 * Callers pass any text. The check for an own key also keeps inherited names out: `toString` gets
 * the info colours instead of a function.
 */
export const getPalette = (kind: string): Palette =>
  Object.hasOwn(palettes, kind) ? palettes[kind as NoticeKind] : palettes.info

/**
 * Shapes for a 24 by 24 view box. They carry no colours, since the page's `svg` rule draws them as
 * white outlines without a fill.
 */
const ICONS = {
  warning: '<path d="M12 4 2.8 20h18.4L12 4Z"/><path d="M12 10v4.5M12 17.3v.2"/>',
  envelope: '<rect x="3" y="5.5" width="18" height="13" rx="2"/><path d="m3.5 7 8.5 6 8.5-6"/>',
  information: '<circle cx="12" cy="12" r="9"/><path d="M12 11v5.5M12 7.6v.2"/>',
}

/**
 * The replacement goes through the text once, so the ampersand of a new entity is not escaped
 * again: `<b>` becomes `&lt;b&gt;`.
 */
const ENTITIES: Record<string, string> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#39;',
}
/** Whatever an order carries stays plain text. */
const escapeHtml = (text: string) => text.replace(/[&<>"']/g, (sign) => ENTITIES[sign] ?? sign)

const AMBER = 'background: rgba(245, 158, 11, 0.12); color: #b45309'
const GREEN = 'background: rgba(5, 150, 105, 0.08); color: #059669'
/**
 * Only the text is escaped; the style is put into the attribute unchanged.
 */
const chip = (style: string, text: string) => `<span style="${style}">${escapeHtml(text)}</span>`

/**
 * The member chip is present for every kind. A warning can add the number of removed tasks but
 * never the item count, even if there is one; the other kinds can add the item count. A number
 * that is missing or zero adds no chip: a warning with `removed_count` 2 shows two chips, with 0
 * only the member.
 */
function chips(kind: string, data: NoticeData, { chipBg, chipColor }: Palette) {
  const member = t('main.notif.memberOrder', { name: memberOf(data) })
  const row = [chip(`background: ${chipBg}; color: ${chipColor}`, member)]
  const removed = data.removed_count as number | undefined
  const count = itemCountOf(data)
  if (kind === 'warning') {
    if (removed) row.push(chip(AMBER, t('main.notif.removedTasks', { count: removed })))
  } else if (count) row.push(chip(GREEN, t('main.notif.itemsCount', { count })))
  return `<div class="chips">${row.join('')}</div>`
}

/** The card of a pop-up; its window is 350 by 96 pixels. */
export function generateNotificationHTML(
  title: string,
  message: string,
  data: NoticeData | null,
  kind: string,
): string {
  const palette = getPalette(kind)
  const gradient = `linear-gradient(135deg, ${palette.from}, ${palette.to})`
  // A warning keeps its triangle with or without order data. An error has no shape of its own:
  // with data it shows the envelope, without data the information sign, both on the error
  // gradient.
  const icon = kind === 'warning' ? ICONS.warning : data ? ICONS.envelope : ICONS.information
  // A card without data leaves out the chip row altogether. Texts too long for their line are cut
  // with an ellipsis, so the card keeps its height whatever an order holds.
  return `<!doctype html><meta charset="utf-8"><title>${escapeHtml(title)}</title><style>
* { box-sizing: border-box; margin: 0 }
html, body { height: 100%; overflow: hidden; background: transparent; user-select: none }
body { font: 13px/1.45 "Microsoft YaHei UI", "Segoe UI", sans-serif; padding: 2px }
main { position: relative; display: flex; align-items: center; gap: 12px; height: 100%; padding: 10px 30px 10px 16px;
  border-radius: 12px; background: rgba(255, 255, 255, 0.94); border: 1px solid rgba(15, 23, 42, 0.08); overflow: hidden;
  animation: enter 0.35s ease-out }
main::before { content: ""; position: absolute; inset: 0 auto 0 0; width: 4px; background: ${gradient} }
@keyframes enter { from { transform: translateX(100%); opacity: 0 } }
.tile { flex: none; width: 40px; height: 40px; padding: 9px; border-radius: 10px; background: ${gradient} }
svg { display: block; fill: none; stroke: #fff; stroke-width: 1.8; stroke-linecap: round; stroke-linejoin: round }
.text { min-width: 0; flex: 1 }
h1, p, span { overflow: hidden; white-space: nowrap; text-overflow: ellipsis }
h1 { font-size: 14px; font-weight: 600; color: #1f2329 }
p { color: #646a73 }
.chips { display: flex; gap: 6px; margin-top: 4px }
span { max-width: 210px; padding: 1px 8px; border-radius: 9px; font-size: 11px }
button { position: absolute; top: 8px; right: 8px; width: 18px; height: 18px; border: 0; border-radius: 50%;
  background: rgba(15, 23, 42, 0.06); color: #646a73; font: 12px/18px sans-serif; padding: 0; cursor: pointer }
button:hover { background: rgba(15, 23, 42, 0.14) }
</style>
<main><div class="tile"><svg viewBox="0 0 24 24">${icon}</svg></div>
<div class="text"><h1>${escapeHtml(title)}</h1><p>${escapeHtml(message)}</p>${data ? chips(kind, data, palette) : ''}</div>
<button type="button" aria-label="×" onclick="window.close()">×</button></main>`
}
