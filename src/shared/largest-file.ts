/** In bytes; a customer may send no larger one. */
export const LARGEST_FILE = 100 * 2 ** 20
