import path from 'node:path'
import { buildProgram } from '../test-tools/build-program'

/** Builds the worker's program for one test file. */
export const buildWorkerProgram = (source = 'index.ts') =>
  buildProgram(path.join(import.meta.dirname, 'child', source))
