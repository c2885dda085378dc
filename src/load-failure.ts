import { app, dialog } from 'electron'

/**
 * An error while the program loads is its end. The platform alone would tell it in its own words, and then
 * stay in memory without a window.
 */
function onLoadFailure(error: Error) {
  console.error('[Main] the program cannot be loaded:', error)
  void app
    .whenReady()
    .then(() =>
      dialog.showMessageBox({
        type: 'error',
        title: '程序加载失败',
        message: `程序加载失败，请重新安装或将程序加入安全软件信任区\n\n${error?.message}`,
        noLink: true,
      }),
    )
    .finally(() => app.exit(1))
}

process.on('uncaughtException', onLoadFailure)

/** From here on an error costs only what it happened in. */
export function loadingIsOver() {
  process.off('uncaughtException', onLoadFailure)
}
