import { documentPdf, pickupCodePdf } from '../order-files/pdf'
import { photo } from '../order-files/photo'
import { reply } from '../replies'
import type { Addresses } from '.'

/** The files that orders name. */
export const files: Addresses = {
  'GET /files/document.pdf': async ({ query }) =>
    reply(200, 'application/pdf', await documentPdf(Number(query.pages) || 2)),

  'GET /files/pickup-code.pdf': async ({ query }) =>
    reply(200, 'application/pdf', await pickupCodePdf(query.code ?? '0000')),

  'GET /files/photo.png': () => reply(200, 'image/png', photo()),
}
