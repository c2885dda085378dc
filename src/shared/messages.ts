import { loadCatalogues } from './message-lookup'

export * from './message-lookup'

// A damaged catalogue is a broken installation: better no start than a terminal without words.
loadCatalogues()
