import fs from 'node:fs'
import { appendPages, repeat } from '../../../shared/pdf-composer/arrange'
import { openPdf } from '../../../shared/pdf-composer/open-pdf'
import { PrintDocument } from '../../../shared/pdf-composer/print-document'
import { onceReadable } from '../../base/held-file'
import type { FileCopies, PdfTasks } from '../protocol'
import { writeResult } from './write-result'

/**
 * Makes one document of several, each as often as its copies say. A file that cannot be read fails the
 * whole: left out, it would count as printed.
 */
export async function mergeFiles({ files, outputPath }: PdfTasks['merge']): Promise<void> {
  const [only, ...others] = files ?? []
  if (!only) throw new Error('没有文件需要合并')
  if (!others.length && (only.copies || 1) === 1) {
    return take(only, (file) => fs.promises.copyFile(file, outputPath))
  }
  const merged = new PrintDocument()
  for (const file of files) await append(merged, file)
  await writeResult(outputPath, await merged.save())
}

async function append(merged: PrintDocument, file: FileCopies) {
  const pdf = await take(file, (path) => fs.promises.readFile(path))
  try {
    const source = await openPdf(pdf)
    const pages = repeat(source.getPageIndices(), file.copies || 1)
    appendPages(merged, merged.open(source), pages, file.paperSize)
  } catch (error) {
    throw new Error(`处理文件失败: ${file.filePath}, 错误: ${(error as Error).message}`)
  }
}

async function take<Taken>({ filePath }: FileCopies, how: (file: string) => Promise<Taken>) {
  try {
    return await onceReadable(() => how(filePath))
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
    throw new Error(`文件不存在: ${filePath}`)
  }
}
