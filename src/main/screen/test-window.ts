import { EventEmitter } from 'node:events'
import { TestContents } from './test-contents'

/** In place of the platform's `BrowserWindow`, for tests: tells what was done to it. */
export class TestWindow extends EventEmitter {
  static readonly opened: TestWindow[] = []
  static loadURL = async (_url: string) => {}
  /** Forgets the windows of the test before. */
  static closeAll() {
    for (const window of TestWindow.opened.splice(0)) window.emit('closed')
  }

  readonly loaded: string[] = []
  readonly webContents = new TestContents()
  readonly done: string[] = []
  isDestroyed = () => false
  isMinimized = () => this.done.at(-1) === 'minimize'
  isVisible = () => ['show', 'restore'].includes(this.done.at(-1) ?? '')
  show = () => this.done.push('show')
  restore = () => this.done.push('restore')
  focus = () => this.done.push('focus')

  constructor(readonly options: object) {
    super()
    TestWindow.opened.push(this)
  }
  loadURL(url: string) {
    this.loaded.push(url)
    return TestWindow.loadURL(url)
  }
}
