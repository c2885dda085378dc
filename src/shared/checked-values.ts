import type { CloudId } from './records/cloud'

// What comes from outside is taken only in the form that it should have.

export const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

/** Neither empty nor zero. */
export const isCloudId = (value: unknown): value is CloudId =>
  (typeof value === 'string' || typeof value === 'number') && Boolean(value)

/** Ids are compared as text; empty when there is none. */
export const idText = (value: unknown): string => (isCloudId(value) ? String(value) : '')
