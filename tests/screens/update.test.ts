import type { Page } from 'playwright-core'
import { screen } from './screen'
import type { Setting, Stage } from './studio'

const notes =
  '## 改进\n\n- 支持 A5 和 16 开纸张\n- 打印机缺纸时，订单自动转到其他打印机\n\n<script>alert(1)</script>'
const release = {
  version: '1.6.0',
  updateType: 'cold',
  channel: 'production',
  releaseDate: '2027-02-28',
  releaseNotes: notes,
}
const tell = (page: Page, ...told: [channel: string, payload: unknown][]) =>
  page.evaluate((told) => {
    for (const [channel, payload] of told) {
      window.fakeMain.tell(channel as 'update-available', payload as never)
    }
  }, told)

const downloading: [string, unknown][] = [
  ['update-downloading', release],
  [
    'update-download-progress',
    { percent: 42, transferred: 42_000_000, total: 100_000_000, speed: 1_500_000 },
  ],
]

const releases = ['1.6.0', '1.5.6', '1.5.5'].map((version, id) => ({
  id: id + 1,
  version,
  published_at: `2027-02-2${8 - id}T08:00:00Z`,
  release_notes: notes,
}))
const openTab = ({ page }: Stage) => page.locator('.settings nav button').nth(3).click()
const platform = {
  'get-update-versions': {
    value: { success: true, data: { items: releases, channel: 'production' } },
  },
  'get-latest-version': {
    value: { success: true, data: { ...releases[0], version: '1.6.0', channel: 'production' } },
  },
} satisfies Setting['main']

screen('update tab', {
  'releases so far': {
    at: '/settings',
    as: 'demo',
    main: platform,
    until: async (stage) => {
      await openTab(stage)
      await stage.page.locator('.update-tab li').first().waitFor()
    },
  },
  'ready to install, the history does not come': {
    at: '/settings',
    as: 'demo',
    main: {
      'get-update-versions': { error: 'away' },
      'check-for-update': {
        value: { success: true, hasUpdate: true, alreadyDownloaded: true, manifest: release },
      },
    },
    until: async (stage) => {
      await openTab(stage)
      await stage.page.locator('.update-tab .acts button').first().click()
      await stage.page.locator('.update-tab .ready').waitFor()
      await stage.page.locator('.update-tab [role="alert"]').waitFor()
    },
  },
})

screen('update', {
  announced: {
    at: '/agreement',
    until: async ({ page }) => {
      await tell(page, ['update-available', release])
      await page.getByRole('dialog').waitFor()
    },
  },
  downloading: {
    at: '/agreement',
    until: async ({ page }) => {
      await tell(page, ...downloading)
      await page.getByRole('progressbar').waitFor()
    },
  },
  minimised: {
    at: '/agreement',
    until: async ({ page }) => {
      await tell(page, ...downloading)
      await page.getByRole('dialog').getByRole('button').first().click()
      await page.getByRole('button', { name: '42%' }).waitFor()
    },
  },
  'ready to install': {
    at: '/agreement',
    until: async ({ page }) => {
      await tell(
        page,
        ...downloading,
        ['update-download-complete', { size: 100_000_000 }],
        ['update-cold-ready', { ...release, filePath: 'C:\\installer.exe', fromVersion: '1.5.6' }],
      )
      await page.getByRole('dialog').waitFor()
    },
  },
  'download failed': {
    at: '/agreement',
    until: async ({ page }) => {
      await tell(page, ['update-download-failed', { error: '安装包校验失败，已重试2次' }])
      await page.getByRole('dialog').waitFor()
    },
  },
  'prints are running': {
    at: '/agreement',
    main: {
      'get-cold-update-info': {
        value: { ...release, filePath: 'C:\\installer.exe', fromVersion: '1.5.6' },
      },
      'check-update-task-gate': {
        value: {
          success: true,
          blocked: true,
          processingCount: 2,
          queuingCount: 8,
          orderNos: ['2606110931540', '2606110932096', '3', '4', '5', '6', '7'],
        },
      },
    },
    until: async ({ page }) => {
      await page.locator('header .update').click()
      await page.getByRole('dialog').waitFor()
    },
  },
})
