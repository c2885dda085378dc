/*
 * Serves two small web pages, a manual and announcements, which link to each other. The manual is
 * the same for everyone and built once on loading; the announcements are built for each request,
 * because a heading depends on the channel.
 */
import { page } from '../page'
import { html } from '../replies'
import type { Addresses } from '.'

/** Pages of the release platform that the terminal shows in windows of their own. */
export const site: Addresses = {
  'GET /site/manual': () => html(manual),
  'GET /site/public-announcements': ({ query }) => html(announcements(query.channel ?? '')),
}

/**
 * The external link goes through window.appBridge where there is one and stays an ordinary link
 * elsewhere. The download link asks the files addresses for a document with pages set to 3.
 */
const manual = page(
  '使用手册',
  `<h1>使用手册</h1>
<p>本页面由模拟的发布平台提供，用来试用终端的手册窗口。</p>
<h2>打印机脱机时</h2>
<ol><li>检查电源和数据线。</li><li>在终端里重新启用打印机。</li><li>重试失败的任务。</li></ol>
<h2>更多资料</h2>
<ul>
  <li><a id="external" href="https://example.com/help">在浏览器中打开帮助网站</a></li>
  <li><a id="download" href="/files/manual/1/document.pdf?pages=3" download="manual.pdf">下载手册 (PDF)</a></li>
  <li><a id="announcements" href="/site/public-announcements">平台公告</a></li>
</ul>
<script>
  document.getElementById('external').addEventListener('click', (event) => {
    if (!window.appBridge) return
    event.preventDefault()
    window.appBridge.openExternalUrl(event.target.href)
  })
</script>`,
)

/**
 * Only 'test' changes the heading; every other channel, or none, gets the production wording.
 */
const announcements = (channel: string) =>
  page(
    '平台公告',
    `<h1>平台公告</h1>
<article><h2>${channel === 'test' ? '测试版' : '正式版'}更新说明</h2>
<p>本次更新改进了打印队列的稳定性。</p></article>
<article><h2>节假日客服安排</h2><p>节假日期间客服时间为 9:00 至 18:00。</p></article>
<p><a id="elsewhere" href="/site/manual">使用手册</a>
<a id="new-window" href="https://example.com/news" target="_blank">更多新闻</a></p>`,
  )
