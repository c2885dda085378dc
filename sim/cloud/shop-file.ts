import fs from 'node:fs'
import path from 'node:path'
import { freshShop, type Shop } from './shop'

/**
 * Keeps the shop in a file that a person can edit while the cloud runs: an edit counts from the next
 * request on. Without a file the shop lives in memory.
 */
export class ShopFile {
  #shop: Shop
  /** the file's text as last read or written */
  #text = ''
  /** a person's edit that does not parse; it is not overwritten */
  #broken?: string

  constructor(
    private readonly file?: string,
    start: Partial<Shop> = {},
  ) {
    this.#shop = { ...freshShop(), ...start }
    if (file && fs.existsSync(file)) this.#read(file)
    else this.save()
  }

  get shop(): Shop {
    return this.#shop
  }

  /** Takes over what a person changed; says once what is wrong with it. */
  refresh(complain: (problem: string) => void) {
    if (!this.file || !fs.existsSync(this.file)) return
    const known = this.#broken
    try {
      this.#read(this.file)
    } catch (error) {
      if (this.#broken !== known) complain((error as Error).message)
    }
  }

  save() {
    if (!this.file || this.#broken !== undefined) return
    const text = `${JSON.stringify(this.#shop, null, 2)}\n`
    if (text === this.#text) return
    fs.mkdirSync(path.dirname(this.file), { recursive: true })
    fs.writeFileSync(`${this.file}.tmp`, text)
    fs.renameSync(`${this.file}.tmp`, this.file)
    this.#text = text
  }

  #read(file: string) {
    const text = fs.readFileSync(file, 'utf8')
    if (text === this.#text) {
      this.#broken = undefined
      return
    }
    try {
      this.#shop = { ...freshShop(), ...(JSON.parse(text) as Partial<Shop>) }
    } catch (error) {
      this.#broken = text
      throw new Error(`${file} is no valid JSON, mend or delete it: ${(error as Error).message}`)
    }
    this.#text = text
    this.#broken = undefined
  }
}
