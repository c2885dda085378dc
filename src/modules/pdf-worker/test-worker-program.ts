import path from 'node:path'
import { buildProgram } from '../test-tools/build-program'

/** Builds the worker's program for one test file. */
export const buildWorkerProgram = () =>
  buildProgram(path.join(import.meta.dirname, 'child/index.ts'))
