import fs from 'node:fs'
import { appendPages, repeat } from '../../../shared/pdf-composer/arrange'
import { openPdf } from '../../../shared/pdf-composer/open-pdf'
import { PrintDocument } from '../../../shared/pdf-composer/print-document'
import type { FileCopies, PdfTasks } from '../protocol'
import { writeResult } from './write-result'

/**
 * Makes one document of several, each as often as its copies say. A file that cannot be read fails the
 * whole: left out, it would count as printed.
 */
export async function mergeFiles({ files, outputPath }: PdfTasks['merge']): Promise<void> {
  const [only, ...others] = files ?? []
  if (!only) throw new Error('没有文件需要合并')
  const missing = files.find(({ filePath }) => !fs.existsSync(filePath))
  if (missing) throw new Error(`文件不存在: ${missing.filePath}`)
  if (!others.length && (only.copies || 1) === 1) {
    return fs.promises.copyFile(only.filePath, outputPath)
  }
  const merged = new PrintDocument()
  for (const file of files) await append(merged, file)
  await writeResult(outputPath, await merged.save())
}

async function append(merged: PrintDocument, { filePath, copies }: FileCopies) {
  try {
    const source = await openPdf(await fs.promises.readFile(filePath))
    appendPages(merged, merged.open(source), repeat(source.getPageIndices(), copies || 1))
  } catch (error) {
    throw new Error(`处理文件失败: ${filePath}, 错误: ${(error as Error).message}`)
  }
}
